/*
 * Gives back an opener that accepts a value of any type and passes the system only what the shared
 * parser returns, not the address as it came. A refused address and a failed opening both reach
 * the caller as a rejected promise.
 */
import { notOpened } from '#main/core';
import type { Logger } from '#main/log';
import type { SystemShell } from '#platform';
import { messageOf } from '#shared/errors';
import { loggableUrl, parseAllowedExternalUrl } from '#shared/network';

/** Opens web pages in the user's browser and mail addresses in their mail program; nothing else. */
export function createSafeOpenExternal(
  system: Pick<SystemShell, 'openExternal'>,
  logger: Pick<Logger, 'app'>,
) {
  return async (address: unknown): Promise<void> => {
    const allowed = parseAllowedExternalUrl(address);
    if (!allowed) {
      // The log gets the loggable form of the address, not the raw value.
      const url = loggableUrl(address);
      const message = 'Blocked disallowed external protocol or URL';
      logger.app('permission', 'warn', message, { data: { url } });
      throw new Error('DISALLOWED_EXTERNAL_URL');
    }
    await system.openExternal(allowed).catch((error) => {
      // The caller gets the failure together with the address that was tried.
      throw notOpened(allowed, messageOf(error));
    });
  };
}
