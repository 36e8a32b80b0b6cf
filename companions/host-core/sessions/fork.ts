/*
 * Copies a session in two steps: first its files, which may take a while, then its rows in one
 * transaction. Since the source can change in between, it is looked up and checked in both steps.
 * The copy ends at a message that the caller names; without one it takes the whole transcript, and
 * the source has to be idle.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { Core } from '../core.ts';
import { accept, type TaskHandlers } from '../server/handlers.ts';
import { id, optionalText } from '../server/params.ts';
import type { SessionDependencies } from './handlers.ts';
import { copyScratch, removeScratch } from './scratch.ts';

type ForkDependencies = Pick<
  SessionDependencies,
  'sessions' | 'transcript' | 'compactions' | 'revisions' | 'windows' | 'createSession'
>;

/** Copies sessions. Without a project, the files that the agent has made are copied, too. */
export function createForking(
  { database, dataDir }: Core,
  { sessions, transcript, compactions, revisions, windows, createSession }: ForkDependencies,
): TaskHandlers<'session.fork'> {
  // `last` is the position of the last message to copy, counted from 0. Without
  // `throughMessageId`, 5 messages give 4, and `slice(0, 5)` takes them all; an empty session
  // gives -1, and none is copied.
  function find(sessionId: string, throughMessageId: string | undefined) {
    const source = sessions.get(sessionId);
    if (!throughMessageId) {
      sessions.requireIdle(source);
      return { source, last: source.messageCount - 1 };
    }
    const last = transcript.position(source.number, throughMessageId);
    if (last !== undefined) return { source, last };
    throw new CodedError('NOT_FOUND', `message ${throughMessageId} is unknown`);
  }

  return {
    'session.fork': accept(
      z.object({ sessionId: id, title: optionalText, throughMessageId: optionalText }),
      async ({ sessionId, title, throughMessageId }) => {
        const forkId = randomUUID();
        // An unknown message or a busy session ends the request here, before any file is copied.
        const { projectPath, number } = find(sessionId, throughMessageId).source;
        await copyScratch(dataDir, sessionId, forkId, {
          withFiles: !projectPath,
          withOrders: !sessions.isRunning(number),
        });
        const copy = database.transaction(() => {
          // Much can have happened to it while its files were copied.
          const { source, last } = find(sessionId, throughMessageId);
          const fork = createSession({
            id: forkId,
            title: title ?? source.title,
            mode: source.mode,
            permissionMode: source.permissionMode,
            providerId: source.providerId ?? undefined,
            modelId: source.modelId ?? undefined,
            thinkingLevel: source.thinkingLevel ?? undefined,
            projectPath: source.projectPath ?? undefined,
          });
          sessions.noteFork(fork.number, source.number);
          transcript.rewrite(fork.number, 0, transcript.tail(source.number, 0).slice(0, last + 1));
          // Has to follow the messages, because it drops summaries whose message the fork does not
          // have.
          compactions.copy(source.number, fork.number);
          revisions.copy(source.number, fork.number);
          return { session: windows.read(sessions.get(fork.id)) };
        });
        // A failed transaction takes back its rows but not the files, so the copied folder is
        // removed separately.
        try {
          return copy();
        } catch (error) {
          await removeScratch(dataDir, forkId);
          throw error;
        }
      },
    ),
  };
}
