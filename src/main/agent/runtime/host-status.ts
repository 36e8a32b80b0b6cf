import {
  DB_SCHEMA_TOO_NEW_STATUS,
  GLIBC_UNSUPPORTED_STATUS,
  isGlibcUnsupportedError,
  type RuntimeArch,
  STORE_DAMAGED_STATUS,
  schemaTooNewOf,
  storeDamageOf,
} from '#main/children';
import { messageOf } from '#shared/errors';
import type { HostStatus } from '#shared/ipc';

/** Why a back end is lost, as the page is told: a name for what it can explain, or the error. */
export function failureOf(error: unknown): Pick<HostStatus, 'message' | 'schema' | 'damage'> {
  const schema = schemaTooNewOf(error);
  if (schema) return { message: DB_SCHEMA_TOO_NEW_STATUS, schema };
  const damage = storeDamageOf(error);
  if (damage) return { message: STORE_DAMAGED_STATUS, damage };
  return { message: isGlibcUnsupportedError(error) ? GLIBC_UNSUPPORTED_STATUS : messageOf(error) };
}

/** The status that the page gets when the application has started. */
export function bootStatus(error: unknown, arch: RuntimeArch): HostStatus {
  const { mismatch, ...archMismatch } = arch;
  return {
    ...(error === undefined || error === null
      ? { ok: true }
      : { ok: false, component: 'host', fatal: true, ...failureOf(error) }),
    ...(mismatch && { archMismatch }),
  };
}
