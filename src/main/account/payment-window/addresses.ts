import { TESSARY_ORIGIN } from '#shared/models';

const SERVICE_ORIGIN = new URL(TESSARY_ORIGIN).origin;

/**
 * Whether somebody who pays may be sent there: over https, or to the service itself, which runs
 * without it on a developer's machine.
 */
export function safePaymentNavigation(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, origin, username, password } = new URL(address);
  const isPrivate = protocol === 'https:' || origin === SERVICE_ORIGIN;
  return isPrivate && !username && !password;
}

/** Whether a payment has come back to the service's own site. Its interface is no part of that. */
export function isPlatformPaymentPage(address: string): boolean {
  if (!safePaymentNavigation(address)) return false;
  const { origin, pathname } = new URL(address);
  return origin === SERVICE_ORIGIN && !pathname.startsWith('/api/');
}

/**
 * Whether a page of a payment may ask for it at all: what the web has, and none of the files that
 * the desktop serves to the application's own pages, from hosts that exist nowhere.
 */
export function isHarmlessRequest(address: string): boolean {
  const { protocol, hostname } = new URL(address);
  return /^(?:https?|wss?|data|blob):$/.test(protocol) && !hostname.endsWith('.invalid');
}
