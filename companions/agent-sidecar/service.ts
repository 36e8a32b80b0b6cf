/*
 * Builds the request handlers and the listener for host events over one shared map of sessions.
 * Requests that give a session work or an answer create it when it is missing and mark it as the
 * last used; those that ask, stop or dispose only look it up, so an unknown id creates nothing.
 * Steering needs the very turn the caller expects and fails when that has ended.
 */
import { APP_VERSION } from '#shared/app';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { PlanChange } from '#shared/host';
import type { SidecarMethods } from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';
import type { Network } from './model/network.ts';
import { AgentSession } from './session/session.ts';
import type { Turn, TurnServices } from './session/turn.ts';

/** Contexts of sessions at rest that are kept; an older one is read again when it is needed. */
const MAX_RESTING_SESSIONS = 30;

export type SidecarHandlers = {
  /**
   * Mapped over the method names, so a handler that is missing or has the wrong parameters is a
   * type error. It may answer directly or with a promise.
   */
  [Name in keyof SidecarMethods]: (
    params: Parameters<SidecarMethods[Name]>[0],
  ) => ReturnType<SidecarMethods[Name]> | Promise<ReturnType<SidecarMethods[Name]>>;
};

export interface ServiceOptions extends TurnServices {
  network: Pick<Network, 'configure'>;
}

export interface Service {
  /** Answer the requests of the main process. */
  handlers: SidecarHandlers;
  /** Takes what host-core tells everybody; most of it is for others. */
  hostNotified(event: unknown, params: JsonRecord): void;
}

/**
 * All but the network is handed to every session as the same object, so the sessions share these
 * services.
 */
export function createService({ network, ...services }: ServiceOptions): Service {
  /** The one used last stands last. */
  const sessions = new Map<string, AgentSession>();

  const session = (id: string): AgentSession => {
    const found = sessions.get(id) ?? new AgentSession(id, services);
    // A Map keeps the order of insertion, and setting a key it already has does not move it. Only
    // deleting first puts the session at the end.
    sessions.delete(id);
    sessions.set(id, found);
    const resting = [...sessions].filter(([, { busy }]) => !busy);
    // Of 32 resting sessions the first two go; with 30 or fewer the slice is empty. Busy ones are
    // neither counted nor dropped, so the map may hold more. The session asked for stands last and
    // therefore stays.
    for (const [oldest] of resting.slice(0, -MAX_RESTING_SESSIONS)) sessions.delete(oldest);
    return found;
  };

  const runningTurn = (sessionId: string, turnId: string): Turn => {
    const turn = sessions.get(sessionId)?.turn;
    // A turn with the right id that takes no more messages is refused just like one that is gone.
    if (turn?.id === turnId && turn.takesMessages) return turn;
    throw new CodedError(ErrorCodes.TURN_NOT_FOUND, 'The target turn has ended');
  };

  const handlers: SidecarHandlers = {
    'sidecar.configure'({ networkProxy, systemProxies }) {
      network.configure(networkProxy, systemProxies);
      return { ok: true };
    },
    'sidecar.health': () => ({ ok: true }),

    async 'agent.prompt'(params) {
      // Resolves when the turn has been set up, not when it ends. A session that is busy with
      // another turn rejects instead.
      await session(params.sessionId).prompt(params);
      return { turnId: params.turnId, accepted: true };
    },
    async 'agent.executeApprovedPlan'(params) {
      await session(params.sessionId).executeApprovedPlan(params);
      return { accepted: true };
    },
    'agent.steeringContext': ({ sessionId, expectedTurnId }) =>
      runningTurn(sessionId, expectedTurnId).steeringContext,
    'agent.steer'({ sessionId, expectedTurnId, message, content, attachments }) {
      runningTurn(sessionId, expectedTurnId).steer({ message, content, images: attachments });
      return { accepted: true };
    },
    async 'agent.compact'(params) {
      // Unlike a prompt, this waits for the compaction to end, so its failure becomes the error of
      // the answer.
      await session(params.sessionId).compact(params);
      return { accepted: true };
    },
    async 'agent.abort'({ sessionId, turnId }) {
      // Waits until the work has ended. False also when the given turn is not the current one.
      return { aborted: (await sessions.get(sessionId)?.abort(turnId)) ?? false };
    },
    'agent.stop'({ sessionId }) {
      const turn = sessions.get(sessionId)?.turn;
      turn?.stop();
      // Tells only that there was a turn to ask; it may still be running when this is answered.
      return { requested: turn !== undefined };
    },
    async 'agent.disposeSession'({ sessionId }) {
      const disposed = sessions.get(sessionId);
      // Taken out before the wait, so that nobody finds the session while its work is being ended.
      sessions.delete(sessionId);
      await disposed?.abort();
      return { ok: true };
    },
    'agent.getStatus': ({ sessionId }) => ({
      status: sessions.get(sessionId)?.status ?? {
        sessionId,
        isRunning: false,
        pendingToolConfirmations: 0,
      },
    }),
    'asktool.resolve'({ sessionId, requestId, answers }) {
      session(sessionId).questions.answer(requestId, answers);
      return { ok: true };
    },

    'agent.testRuntimeIdentity': () => ({ ok: true, identity: `agent-sidecar/${APP_VERSION}` }),
    'extensions.command.run': ({ sessionId, name, args }) => ({
      handled: sessions.get(sessionId)?.extensions.runCommand(name, args) ?? false,
    }),

    // Native sessions do not exist in this runtime.
    'native.session.list': () => ({ sessions: [] }),
    'native.session.get': () => ({}),
    'native.session.search': () => ({ hits: [] }),
    'native.session.fork': ({ id }) => {
      throw new CodedError(ErrorCodes.SESSION_NOT_FOUND, `There is no session ${id}`);
    },
  };

  return {
    handlers,
    hostNotified(event, params) {
      if (event === 'tools.output') services.output.notified(params);
      if (event !== 'plans.changed') return;
      const { sessionId, proposal } = params as unknown as PlanChange;
      // A session that is not held here is left alone, not created for the event.
      if (proposal) sessions.get(sessionId)?.proposalChanged(proposal);
    },
  };
}
