/*
 * Finds the scratch folder of a desktop session through host-core and opens it with the system
 * shell.
 */
import { resolve } from 'node:path';
import { openPath, openScratch } from '#main/core';
import { CodedError } from '#shared/errors';
import { desktopSession, type SessionAccess, type SessionCommandOptions } from './access.ts';

/** The folders in which sessions keep files that belong to no project. */
export function createScratchCommands(
  { dataDir, system }: Pick<SessionCommandOptions, 'dataDir' | 'system'>,
  { host }: SessionAccess,
) {
  // Being async, it reports a refused id as a rejected promise, not as a throw at the call.
  const pathOf = async (given: string) => {
    const sessionId = desktopSession(given, 'scratch access');
    return host().call('session.getScratchPath', { sessionId });
  };

  return {
    getPath: ({ sessionId }: { sessionId: string }) => pathOf(sessionId),

    async open({ sessionId }: { sessionId: string }) {
      const path = resolve((await pathOf(sessionId)).path);
      // Must come before `openPath`: when `openScratch` answers false, the command ends and the
      // system is not asked to open the path.
      if (!(await openScratch(dataDir, sessionId, path))) {
        throw new CodedError('INVALID_ARGUMENT', 'invalid session id');
      }
      await openPath(system, path);
      return { ok: true, path };
    },
  };
}
