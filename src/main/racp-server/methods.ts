import type { PageCatchUp, SessionCoordination } from '#main/agent';
import { type InvokeInternal, inTime } from '#main/core';
import type { AgentHost } from '#main/turn-queue';
import type { PlanProposal, SessionRecord, TranscriptMessage } from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import {
  type RacpCursor,
  RacpError,
  type RacpMethods,
  type RacpOperation,
  type RacpPrincipal,
  type RacpSession,
  type RacpTurn,
} from '#shared/racp';
import type { Params, Result } from '#shared/rpc';
import type { SessionNews } from './news.ts';

/** Clients wait 15 s for an answer, part of which may be spent on the line. */
const PATIENCE_MS = 10_000;
/** A turn that can't begin fails within this time; later failures are told as events. */
const REFUSAL_MS = 1500;

/** A connection, as far as the methods are concerned. */
export interface Caller {
  principal: RacpPrincipal;
  /** Sends what happens in a session, or to all of them when no id is given. */
  watch(sessionId: string | undefined, after: RacpCursor | undefined): RacpCursor;
}

export type Methods = {
  [Name in RacpOperation]: (
    params: Params<RacpMethods, Name>,
    caller: Caller,
  ) => Promise<Result<RacpMethods, Name>>;
};

export interface MethodOptions {
  agentHost: AgentHost;
  /** Everything but turns and answers is a request of the window. */
  invoke: InvokeInternal;
  catchUp: Pick<PageCatchUp, 'tellTurn'>;
  coordination: Pick<SessionCoordination, 'turnUnderWay' | 'arrivingPrompts'>;
  sessions: SessionNews;
  /** Fails, in words for the user, when no prompt can be sent. */
  assertCanPrompt(): Promise<unknown>;
  /** The provider that has the model here; fails when there is none. */
  findProvider(modelId: string): Promise<string>;
  /** Makes a first session where there is none: the other machine can't. */
  ensureSession(): Promise<void>;
  log(message: string, data: unknown): void;
}

/** Describes how a session stands, for those who watch it. */
export const createSessionDescriber =
  ({ agentHost, coordination }: Pick<MethodOptions, 'agentHost' | 'coordination'>) =>
  (record: SessionRecord): RacpSession => {
    const { id, title, mode, planningState, permissionMode, modelId, thinkingLevel } = record;
    const { messageCount, createdAt, updatedAt } = record;
    const activeTurnId = coordination.turnUnderWay(id);
    const running = agentHost.needsApproval(id) ? 'waiting_permission' : 'running';
    return {
      id,
      title,
      mode,
      planningState,
      permissionMode,
      ...(modelId && { modelId }),
      ...(thinkingLevel && { thinkingLevel }),
      ...(messageCount !== undefined && { messageCount }),
      createdAt,
      updatedAt,
      status: activeTurnId ? running : 'idle',
      ...(activeTurnId && { activeTurnId }),
    };
  };

const planningEvent = ({
  id: proposalId,
  kind,
  title,
  question,
  artifact,
  version,
  plan,
}: PlanProposal) =>
  ({
    type: 'planning_state',
    state: 'awaiting_approval',
    proposalId,
    kind,
    title,
    question,
    artifact,
    version,
    plan,
  }) as const;

/** Tells the watchers of a session of the plans that wait there, with their texts. */
export const createPlanTeller =
  ({ agentHost, invoke }: Pick<MethodOptions, 'agentHost' | 'invoke'>) =>
  async (sessionId: string): Promise<void> => {
    const { plans } = await invoke('plansPending', { sessionId });
    for (const plan of plans) {
      if (plan.status !== 'pending') continue;
      const { turnId } = plan;
      const event = planningEvent(plan);
      agentHost.eventsOf(sessionId).publish('session.changed', { event }, { turnId });
    }
  };

/** The text of a call repeats its result, which may be long, and the line thin. Pages don't need it. */
const withResultOnce = (message: TranscriptMessage): TranscriptMessage =>
  message.toolResult ? { ...message, content: '' } : message;

export function createMethods(options: MethodOptions): Methods {
  const { agentHost, invoke, catchUp, coordination, sessions } = options;
  const describe = createSessionDescriber(options);
  const tellPlans = createPlanTeller(options);

  async function get(id: string): Promise<RacpSession> {
    const [record] = (await invoke('sessionList', { ids: [id] })).sessions;
    if (!record) throw new RacpError('NOT_FOUND', `session ${id} is unknown`);
    return describe(record);
  }

  /** Tells of the turn under way from its beginning: somebody has come in the middle of it. */
  function tellTurn(sessionId: string): void {
    catchUp.tellTurn(sessionId);
    agentHost.tellRequests(sessionId);
  }

  /**
   * Reports a late failure as an event: the call was answered, and the window shows the prompt as
   * sent.
   */
  function failLate(error: unknown, { id: turnId, sessionId }: RacpTurn): void {
    const code = stableCode(error) ?? 'INTERNAL';
    const event = { type: 'error', error: { code, message: messageOf(error) } } as const;
    agentHost.eventsOf(sessionId).publish('turn.failed', { event }, { turnId });
  }

  return {
    async 'events/subscribe'({ sessionId, after }, caller) {
      const cursor = caller.watch(sessionId, after);
      if (sessionId && coordination.turnUnderWay(sessionId)) tellTurn(sessionId);
      return { cursor };
    },

    'session/list': async () => ({ sessions: await sessions.list() }),

    'session/get': async ({ sessionId }) => ({ session: await get(sessionId) }),

    async 'session/attach'({ sessionId, includeSnapshot, arrivingMessageId }, { principal }) {
      if (arrivingMessageId) await coordination.arrivingPrompts.settled(arrivingMessageId);
      const attachment = await agentHost.attach(principal, { sessionId, onEvent() {} });
      attachment.detach();
      if (!includeSnapshot) return { session: await get(sessionId) };
      tellTurn(sessionId);
      if (attachment.session.planningState === 'awaiting_approval') {
        await tellPlans(sessionId);
      }
      const [session, { session: transcript }] = await Promise.all([
        get(sessionId),
        invoke('sessionGet', { id: sessionId }),
      ]);
      const items = (transcript?.messages ?? []).map((message) => ({
        id: message.id,
        content: withResultOnce(message),
      }));
      const { queuedTurns } = attachment;
      return { session, snapshot: { session, items, queuedTurns, hasMoreHistory: false } };
    },

    async 'session/configure'({ sessionId, providerId: _, modelId, ...configuration }) {
      const model = modelId && { modelId, providerId: await options.findProvider(modelId) };
      const { session } = await invoke('sessionConfigure', sessionId, {
        ...configuration,
        ...model,
      });
      sessions.changed();
      return { session: describe(session) };
    },

    async 'session/fork'(params) {
      const { session } = await invoke('sessionFork', params);
      if (!session) throw new RacpError('NOT_FOUND', `session ${params.sessionId} is unknown`);
      // The client knows of it before it reads the answer.
      await sessions.list();
      return { session: describe(session) };
    },

    async 'session/rename'({ sessionId, title }) {
      await invoke('sessionRename', sessionId, title);
      sessions.changed();
      return { ok: true };
    },

    async 'session/delete'({ sessionId }) {
      await invoke('sessionDelete', sessionId);
      await options.ensureSession();
      sessions.changed();
      return { ok: true };
    },

    async 'session/compact'({ sessionId }) {
      const compaction = invoke('agentCompact', { sessionId });
      compaction.catch((error) => options.log('compaction failed', messageOf(error)));
      await inTime(compaction, REFUSAL_MS);
      return { accepted: true };
    },

    async 'turn/start'({ sessionId, admission, idempotencyKey, input, context }, { principal }) {
      const { attachments = [], ...said } = input;
      if (attachments.length > 0) {
        throw new RacpError('CAPABILITY_UNAVAILABLE', 'this host does not accept attachments');
      }
      const { turn } = await coordination.arrivingPrompts.follow(said.messageId, async () => {
        // Conditions that stop every prompt are checked first, before this one has to wait.
        await options.assertCanPrompt();
        return agentHost.startTurn(principal, {
          sessionId,
          admission: admission ?? 'reject_if_busy',
          idempotencyKey: idempotencyKey ?? context.idempotencyKey,
          input: said,
          context,
          patience: { ms: PATIENCE_MS, onLateFailure: failLate },
        });
      });
      const known = agentHost.runtimeIdOf(turn.id);
      // A turn that is slow to start has its id already, but the engine has yet to learn it.
      const isStarting = known === turn.id && turn.status === 'running';
      const id = (isStarting && coordination.turnUnderWay(sessionId)) || known;
      return { accepted: true, turn: { ...turn, id } };
    },

    'turn/stop': ({ turnId }, { principal }) => agentHost.stopTurn(principal, turnId),

    async 'turn/interrupt'({ turnId, queueRests }, { principal }) {
      await agentHost.interruptTurn(principal, turnId, { queueRests });
      return { ok: true };
    },

    'approval/respond': (params, { principal }) => agentHost.respondApproval(principal, params),
    'input/respond': (params, { principal }) => agentHost.respondInput(principal, params),
  };
}

/** Any failure as the protocol tells it. */
export function racpErrorOf(error: unknown): RacpError {
  if (error instanceof RacpError) return error;
  const details = error instanceof CodedError ? error.data : undefined;
  return new RacpError(stableCode(error) ?? 'INTERNAL', messageOf(error), { details });
}
