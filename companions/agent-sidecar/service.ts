import { CodedError, ErrorCodes } from '#shared/errors';
import type { SidecarMethods } from '#shared/sidecar';
import { AgentSession } from './session/session.ts';
import type { TurnServices } from './session/turn.ts';

type Handlers = {
  [Name in keyof SidecarMethods]: (
    params: Parameters<SidecarMethods[Name]>[0],
  ) => ReturnType<SidecarMethods[Name]> | Promise<ReturnType<SidecarMethods[Name]>>;
};

/** The requests that the main process may send. */
export function createService(services: TurnServices): Partial<Handlers> {
  const sessions = new Map<string, AgentSession>();

  const session = (id: string): AgentSession => {
    const known = sessions.get(id) ?? new AgentSession(services);
    sessions.set(id, known);
    return known;
  };
  const runningTurn = (sessionId: string, turnId: string) => {
    const turn = sessions.get(sessionId)?.turn;
    if (turn?.id === turnId && turn.takesSteering) return turn;
    throw new CodedError(ErrorCodes.TURN_NOT_FOUND, 'The target turn has ended');
  };

  return {
    'sidecar.configure': () => ({ ok: true }),
    'sidecar.health': () => ({ ok: true }),
    async 'agent.prompt'(params) {
      await session(params.sessionId).prompt(params);
      return { turnId: params.turnId, accepted: true };
    },
    'agent.steer'({ sessionId, expectedTurnId, message, content, attachments }) {
      runningTurn(sessionId, expectedTurnId).inbox.add({ message, content, images: attachments });
      return { accepted: true };
    },
    async 'agent.abort'({ sessionId, turnId }) {
      const turn = sessions.get(sessionId)?.turn;
      if (!turn || (turnId && turn.id !== turnId)) return { aborted: false };
      turn.abort();
      await turn.finished;
      return { aborted: true };
    },
    'agent.stop'({ sessionId }) {
      const turn = sessions.get(sessionId)?.turn;
      turn?.stop();
      return { requested: turn !== undefined };
    },
    async 'agent.disposeSession'({ sessionId }) {
      const turn = sessions.get(sessionId)?.turn;
      sessions.delete(sessionId);
      turn?.abort();
      await turn?.finished;
      return { ok: true };
    },
    'agent.getStatus'({ sessionId }) {
      const idle = { isRunning: false, pendingToolConfirmations: 0 };
      return { status: { sessionId, ...(sessions.get(sessionId)?.turn?.status ?? idle) } };
    },
  };
}
