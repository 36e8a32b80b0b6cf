import { TESSARY_ORIGIN } from '#shared/models';

const SERVICE_ORIGIN = new URL(TESSARY_ORIGIN).origin;

/**
 * Whether somebody who pays may be sent there: over https, or to the service itself, which runs
 * without it on a developer's machine.
 */
export function isSafePaymentAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, origin, username, password } = new URL(address);
  const isPrivate = protocol === 'https:' || origin === SERVICE_ORIGIN;
  return isPrivate && !username && !password;
}

/** Whether a payment has come back to the service's own site. Its interface is no part of that. */
export function isServicePage(address: string): boolean {
  if (!isSafePaymentAddress(address)) return false;
  const { origin, pathname } = new URL(address);
  return origin === SERVICE_ORIGIN && !pathname.startsWith('/api/');
}
