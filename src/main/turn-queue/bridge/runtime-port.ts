import type { ChatCommands } from '#main/agent';
import type { Backends } from '#main/core';
import { stricterPermission } from '#shared/chat';
import { messageOf, stableCode } from '#shared/errors';
import type { AgentRuntimePort, PromptRequest, SessionsPort } from '../engine/ports.ts';
import { requireHost } from './host-records.ts';

export interface RuntimePortOptions {
  chat: ChatCommands;
  backends: Backends;
  sessions: SessionsPort;
  isSessionBusy?(sessionId: string): boolean;
  /** The sessions whose running turn is being aborted, so that its end is an interruption. */
  abortingSessions: Set<string>;
  log(level: 'warn', message: string, data: unknown): void;
}

/** Why a session can't take what another has sent just now: it was taken or stopped meanwhile. */
export const PASSING_CODES: ReadonlySet<string> = new Set(['AGENT_BUSY', 'TURN_ABORTED']);

/** Lets the engine run turns through the desktop's chat commands. */
export function createRuntimePort({
  chat,
  backends,
  sessions,
  isSessionBusy,
  abortingSessions,
  log,
}: RuntimePortOptions): AgentRuntimePort {
  /**
   * A turn does no more than it was admitted with, nor more than its session now allows. Answers
   * the mode that the turn needs for itself, if it needs one.
   */
  async function ownPermissionMode({ sessionId, effectivePermissionMode }: PromptRequest) {
    const session = await sessions.get(sessionId);
    const mode = stricterPermission(session?.permissionMode, effectivePermissionMode);
    return mode === session?.permissionMode ? undefined : mode;
  }

  /** The session that sent the message learns that it could not be delivered. */
  async function recordFailure(sessionId: string, messageId: string, error: unknown) {
    try {
      const failure = { messageId, error: messageOf(error) };
      await requireHost(backends).call('session.collaboration.fail', failure);
    } catch (failure) {
      const data = { sessionId, messageId, error: messageOf(failure) };
      log('warn', 'collaboration dispatch failure persistence failed', data);
    }
  }

  return {
    async prompt(request) {
      const { sessionId, effectivePermissionMode: _, ...input } = request;
      try {
        const permissionMode = await ownPermissionMode(request);
        const { turnId } = await chat.prompt({
          sessionId,
          ...input,
          ...(permissionMode && { permissionMode }),
        });
        return { turnId };
      } catch (error) {
        // The session gets the message later, if that still waits.
        const isPassing = PASSING_CODES.has(stableCode(error) ?? '');
        if (input.sessionMessageId && !isPassing) {
          await recordFailure(sessionId, input.sessionMessageId, error);
        }
        throw error;
      }
    },

    async steer({ sessionId, turnId, content, sessionMessageId, attachments }) {
      try {
        const { accepted } = await chat.steer({
          sessionId,
          expectedTurnId: turnId,
          content,
          ...(sessionMessageId && { messageId: sessionMessageId }),
          ...(attachments && { attachments }),
        });
        return { accepted: accepted !== false };
      } catch (error) {
        log('warn', 'agent host steer failed', { sessionId, turnId, error: messageOf(error) });
        return { accepted: false };
      }
    },

    async stop(sessionId) {
      const { requested = true } = await chat.stop({ sessionId });
      return { requested };
    },

    async abort(sessionId, turnId) {
      abortingSessions.add(sessionId);
      try {
        await chat.abort({ sessionId, ...(turnId && { turnId }) });
      } catch (error) {
        abortingSessions.delete(sessionId);
        throw error;
      }
    },

    async respondInput(answer) {
      await chat.resolveQuestion(answer);
    },

    isBusy: (sessionId) => isSessionBusy?.(sessionId) ?? false,
  };
}
