/*
 * Answers the window's requests for sessions on another machine, by turning them into calls of the
 * remote protocol and the answers back into the window's shapes. A call comes in through invoke,
 * which finds the handler by channel, splits the window's session id into an address and
 * translates failures on the way out. The handlers share the sessions store, with its queues,
 * plans and last known session records, and a map of the transcripts under way. Requests about a
 * session carry the host's own id for it, while answers to the window carry the window's id.
 */
import { randomUUID } from 'node:crypto';
import type { AgentPromptRequest, PlanProposal, QueueSummary } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { SessionConfiguration } from '#shared/host';
import { IPC, type RequestAnswer, type RequestArgs } from '#shared/ipc';
import {
  type RacpApprovalResult,
  RacpError,
  type RacpSession,
  type RacpSessionSnapshot,
} from '#shared/racp';
import type { RacpAsk } from './client/index.ts';
import type { HostSessions } from './host-sessions.ts';
import {
  makeRemoteSessionId,
  parseRemoteApprovalRequestId,
  parseRemoteSessionId,
  sessionIdForCall,
} from './ids.ts';
import { racpSessionToSummary, snapshotToSessionDetail, waitingPlan } from './records.ts';
import type { RemoteBackend } from './router.ts';

export interface RemoteBackendOptions {
  /**
   * Goes into the id of a forked session, which the window needs to address the fork on this host.
   */
  hostKey: string;
  /** The user's name for the machine. */
  label: string;
  client: { request: RacpAsk };
  /**
   * Queues and session records are written here, but plans are only read and forgotten.
   * plansPending finds one only if it was put into the store elsewhere.
   */
  sessions: HostSessions;
  newRequestId?(): string;
}

/** The requests of the window that another machine answers for its sessions. */
const HANDLED_CHANNELS = [
  'agentPrompt',
  'agentQueuePush',
  'agentQueueList',
  'agentFindPrompt',
  'agentStop',
  'agentAbort',
  'agentCompact',
  'agentGetStatus',
  'agentSteer',
  'sessionGet',
  'sessionConfigure',
  'sessionFork',
  'sessionRename',
  'sessionDelete',
  'toolResolvePermission',
  'askToolResolve',
  'plansResolve',
  'plansPending',
] as const;
type HandledKey = (typeof HANDLED_CHANNELS)[number];

/**
 * Keyed by channel, because that is what handles and invoke are given; the value is the name under
 * which the handler stands.
 */
const KEYS: ReadonlyMap<string, HandledKey> = new Map(
  HANDLED_CHANNELS.map((key) => [IPC.invoke[key], key]),
);

/** The session that a request addresses, by both of its names. */
interface Address {
  sessionId: string;
  hostSessionId: string;
}

/**
 * Handlers get the address first and then the window's arguments unchanged, so the first of those
 * often repeats the session id. A channel added to the list above without a handler does not
 * compile.
 */
type Handlers = {
  [Key in HandledKey]: (
    address: Address,
    ...args: RequestArgs<Key>
  ) => RequestAnswer<Key> | Promise<RequestAnswer<Key>>;
};

const internal = (message: string) => new CodedError('INTERNAL', message);
const unavailable = (message: string) => new CodedError('CAPABILITY_UNAVAILABLE', message);

/** The failure as the window reads it. A remote host that does not answer is as good as cut off. */
function toWindowError(error: unknown): unknown {
  // Other errors pass untouched, among them the coded ones that the handlers throw themselves.
  if (!(error instanceof RacpError)) return error;
  const { code, message, retriable } = error;
  return new CodedError(code === 'TIMEOUT' ? 'HOST_DISCONNECTED' : code, message, { retriable });
}

/**
 * Throws before anything is sent, both when the arguments name no session and when the name does
 * not parse.
 */
function addressOf(args: readonly unknown[]): Address {
  const sessionId = sessionIdForCall(args);
  if (sessionId === undefined) throw internal('call does not address a remote session');
  const parsed = parseRemoteSessionId(sessionId);
  if (!parsed) throw internal('malformed remote session id');
  return { sessionId, hostSessionId: parsed.hostSessionId };
}

/** What became of a plan: another desktop may have answered before this one. */
function planStatusOf(
  action: 'approve' | 'reject',
  { status, decision = action }: RacpApprovalResult,
): PlanProposal['status'] {
  // The host's decision outweighs the action asked for: approve, answered by resolved with reject,
  // gives rejected. Where the host leaves the decision out, the action stands in for it.
  if (status === 'resolved') return decision === 'approve' ? 'approved' : 'rejected';
  return status === 'expired' ? 'expired' : 'interrupted';
}

/** The members that have a value. */
const given = <Values extends object>(values: Values): Partial<Values> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value)) as Partial<Values>;

/** The requests for the sessions of one remote host. */
interface SessionBackend extends RemoteBackend {
  /** Reads anew what waits in a session. Never fails. */
  refreshQueue(hostSessionId: string): Promise<void>;
}

/**
 * The window sends all that it shows. With another mode come the model and the level that it would
 * use itself, where the session has none yet: these are no choice of the user.
 */
function changesOf(change: SessionConfiguration, known?: RacpSession): SessionConfiguration {
  const { mode, permissionMode, providerId, modelId, thinkingLevel } = change;
  // A member that is undefined is no change. Where the session is not known, the former value is
  // undefined, so whatever is given counts as different.
  const isOther = <Value>(value: Value, former: Value) => value !== undefined && value !== former;
  const modes = {
    ...(isOther(mode, known?.mode) && { mode }),
    ...(isOther(permissionMode, known?.permissionMode) && { permissionMode }),
  };
  // With both modes as before, the change must be about the model or the level, so these go out
  // uncompared. With another mode they go only if the session has one already and it differs:
  // known m1 and given m2 sends m2, but with no known model m2 is held back.
  const isChosen = Object.keys(modes).length === 0;
  // Members may still be undefined here; sessionConfigure drops those with given. The provider
  // goes along with the model and is not compared itself.
  return {
    ...modes,
    ...((isChosen || (known?.modelId && isOther(modelId, known.modelId))) && {
      providerId,
      modelId,
    }),
    ...((isChosen || (known?.thinkingLevel && isOther(thinkingLevel, known.thinkingLevel))) && {
      thinkingLevel,
    }),
  };
}

/** Answers the window's requests for the sessions of one remote host. */
export function createRemoteBackend(options: RemoteBackendOptions): SessionBackend {
  const { hostKey, label, sessions, newRequestId = randomUUID } = options;
  const { request } = options.client;
  // A function, so that each call gets an id of its own: a prompt that is sent twice by
  // agentPrompt has two request ids.
  const context = () => ({ requestId: newRequestId() });

  // The failure is swallowed, so a caller may let the promise go without waiting for it.
  const watch = (hostSessionId: string) =>
    request('events/subscribe', { scope: 'session', sessionId: hostSessionId }).catch(() => {});

  /** Transcripts are long: who asks for one that is on its way gets the same. */
  const attaching = new Map<string, Promise<RacpSessionSnapshot | undefined>>();

  // The queue is stored before the promise settles, so whoever has awaited this can read it from
  // the store at once. An answer without a snapshot leaves the stored queue as it was.
  function attach(hostSessionId: string): Promise<RacpSessionSnapshot | undefined> {
    const underWay = attaching.get(hostSessionId);
    if (underWay) return underWay;
    const answer = request('session/attach', {
      sessionId: hostSessionId,
      includeSnapshot: true,
    })
      .then(({ snapshot }) => {
        if (snapshot) sessions.setQueue(hostSessionId, snapshot.queuedTurns);
        return snapshot;
      })
      .finally(() => attaching.delete(hostSessionId));
    // Nothing is awaited between the lookup above and this line, so two callers can't both send a
    // request. The delete in finally runs later than this, even for a quick answer, and after a
    // failure too, so the next caller asks anew.
    attaching.set(hostSessionId, answer);
    return answer;
  }

  async function startTurn(
    { hostSessionId }: Address,
    prompt: AgentPromptRequest & { idempotencyKey?: string },
    admission: 'queue' | 'reject_if_busy',
  ) {
    // Both refusals below come before the request, so a prompt that can't be taken over whole
    // never starts a turn without its attachments or its replacement.
    const { content, attachments, messageId, sessionMessageId, idempotencyKey } = prompt;
    if (attachments?.length) {
      throw unavailable('this remote host does not accept attachments');
    }
    // Compared with undefined, not tested for truth, so an empty id counts as asking for a
    // replacement, too.
    if ((prompt.truncateFromMessageId ?? prompt.truncateBefore) !== undefined) {
      throw new CodedError('UNSUPPORTED', 'Messages on another machine can not be replaced');
    }
    // The key goes out at the top and within the context. Without one, the member is missing from
    // both.
    const key = given({ idempotencyKey });
    return request('turn/start', {
      sessionId: hostSessionId,
      admission,
      ...key,
      input: { text: content, ...given({ sessionMessageId, messageId }) },
      context: { ...context(), ...key },
    });
  }

  // Builds the entry from the prompt and the turn that the host made of it, so the queue need not
  // be read again. The turn's id becomes the entry's id, and a turn without a position counts as
  // position 0.
  const queued = (
    { sessionId, hostSessionId }: Address,
    { content, messageId, sessionMessageId }: AgentPromptRequest,
    { id, queuePosition = 0 }: { id: string; queuePosition?: number },
  ): QueueSummary => {
    // This machine's clock, not the host's.
    const createdAt = new Date().toISOString();
    const entry = {
      id,
      sessionId,
      content,
      ...given({ messageId, sessionMessageId }),
      position: queuePosition,
      createdAt,
    };
    // A prompt that could start at once does not wait.
    if (queuePosition > 0) sessions.enqueue(hostSessionId, entry);
    return entry;
  };

  // Asks the host only if the window named no turn. An undefined result means that no turn is
  // active, which stop and abort answer with false instead of an error.
  async function turnOf({ hostSessionId }: Address, turnId?: string): Promise<string | undefined> {
    if (turnId) return turnId;
    const { session } = await request('session/get', { sessionId: hostSessionId });
    return session.activeTurnId;
  }

  const handlers: Handlers = {
    // Tries to start at once even if the prompt may wait, so that one for a free session comes
    // back without a queue entry. Only AGENT_BUSY together with the admission queue leads to the
    // second try; other failures leave here.
    async agentPrompt(address, prompt) {
      try {
        const { accepted, turn } = await startTurn(address, prompt, 'reject_if_busy');
        return { accepted, turnId: turn.id };
      } catch (error) {
        const isBusy = error instanceof RacpError && error.code === 'AGENT_BUSY';
        if (!isBusy || prompt.admission !== 'queue') throw error;
      }
      // The session looked free, but another prompt came first.
      const { accepted, turn } = await startTurn(address, prompt, 'queue');
      // The entry is returned even at position 0, where the session became free again between the
      // two tries; it is then not put into the store.
      return { accepted, turnId: turn.id, queued: queued(address, prompt, turn) };
    },
    async agentQueuePush(address, prompt) {
      const { turn } = await startTurn(address, prompt, 'queue');
      return queued(address, prompt, turn);
    },
    async agentQueueList({ hostSessionId }) {
      // Asks only if no queue is known at all: an empty list is truthy and counts as known. The
      // attach is awaited for what it puts into the store, not for its result.
      if (!sessions.queue(hostSessionId)) await attach(hostSessionId);
      return { entries: sessions.queue(hostSessionId) ?? [] };
    },
    async agentFindPrompt({ hostSessionId: sessionId }, { messageId }) {
      // Goes past attach, as an answer under way there was asked for without this message's id.
      const { snapshot } = await request('session/attach', {
        sessionId,
        includeSnapshot: true,
        arrivingMessageId: messageId,
      });
      const isSaid = snapshot?.items.some(({ id }) => id === messageId);
      const isQueued = snapshot?.queuedTurns.some((turn) => turn.messageId === messageId);
      // Without a snapshot both are undefined, and the comparison makes false of that.
      return { found: isSaid === true || isQueued === true };
    },
    async agentStop(address, { turnId: named }: { sessionId: string; turnId?: string }) {
      const turnId = await turnOf(address, named);
      if (!turnId) return { requested: false };
      await request('turn/stop', { turnId });
      return { requested: true };
    },
    async agentAbort(address, { turnId: named, queueRests }) {
      const turnId = await turnOf(address, named);
      if (!turnId) return { aborted: false };
      // A queueRests of false is dropped by given, so the host gets the member only when it is
      // true.
      await request('turn/interrupt', { turnId, ...given({ queueRests }) });
      return { aborted: true };
    },
    async agentCompact({ hostSessionId }) {
      await request('session/compact', { sessionId: hostSessionId });
      return { accepted: true };
    },
    async agentGetStatus({ sessionId, hostSessionId }) {
      const { session } = await request('session/get', { sessionId: hostSessionId });
      // The host tells the state in one word, so the confirmations can't be counted:
      // waiting_permission gives 1 and isRunning false, running gives 0 and true.
      const { status, activeTurnId, planningState } = session;
      return {
        status: {
          sessionId,
          isRunning: status === 'running',
          ...(activeTurnId && { currentTurnId: activeTurnId }),
          pendingToolConfirmations: status === 'waiting_permission' ? 1 : 0,
          planningState,
        },
        // These come as events.
        waiting: { permissions: [], questions: [] },
      };
    },
    // Throws at once instead of rejecting; invoke calls handlers within its try, so the window
    // sees no difference.
    agentSteer() {
      throw unavailable('steering is not available on a remote host');
    },

    async sessionGet({ sessionId, hostSessionId }) {
      const snapshot = await attach(hostSessionId);
      if (!snapshot) throw internal('remote host returned no snapshot');
      // The answer lacks the reply under way; watching has it told again.
      if (snapshot.session.activeTurnId) void watch(hostSessionId);
      return { session: snapshotToSessionDetail(sessionId, snapshot, label) };
    },
    async sessionConfigure({ sessionId, hostSessionId }, _id, change: SessionConfiguration = {}) {
      // The arguments are worked out before the request goes, so the change is compared with the
      // session as it was known until now.
      const { session } = await request('session/configure', {
        sessionId: hostSessionId,
        ...given(changesOf(change, sessions.get(hostSessionId))),
      });
      // The next change is compared with this. If the store kept mode a after a switch to b, a
      // switch back to a would look like no change, and the mode would not be sent.
      sessions.set(session);
      return { session: racpSessionToSummary(sessionId, session, label) };
    },
    async sessionFork({ hostSessionId }, { title, throughMessageId }) {
      const { session } = await request('session/fork', {
        sessionId: hostSessionId,
        ...given({ title, throughMessageId }),
      });
      // Reads the new session, not the one it was forked from, and stores its queue as well.
      const snapshot = await attach(session.id);
      const branchId = makeRemoteSessionId(hostKey, session.id);
      // A host that sends no snapshot still gives a fork that can be shown, only with no messages
      // yet.
      const branch = snapshot ?? { session, items: [], queuedTurns: [], hasMoreHistory: false };
      return { session: snapshotToSessionDetail(branchId, branch, label) };
    },
    async sessionRename({ hostSessionId }, _id, title) {
      await request('session/rename', { sessionId: hostSessionId, title });
      return { ok: true };
    },
    async sessionDelete({ hostSessionId }) {
      await request('session/delete', { sessionId: hostSessionId });
      return { ok: true };
    },

    async toolResolvePermission(_address, { requestId, decision }) {
      // The window's id wraps the host's approval id, and only the inner one goes out. The id of a
      // question, below, is sent as it is.
      const approval = parseRemoteApprovalRequestId(requestId);
      if (!approval) throw internal('malformed remote approval request id');
      const { hostApprovalId: approvalId } = approval;
      await request('approval/respond', { approvalId, decision, context: context() });
      return { ok: true };
    },
    async askToolResolve(_address, { requestId, answers }) {
      await request('input/respond', { inputId: requestId, answers, context: context() });
      return { ok: true };
    },
    async plansResolve({ hostSessionId }, resolution) {
      const { proposalId, action, targetPermissionMode } = resolution;
      // Read before the request and before forgetPlan, as the plan may be gone from the store
      // after either.
      const known = sessions.plan(hostSessionId);
      // False for a reject, so a target mode is then neither sent nor returned.
      const permission = action === 'approve' && targetPermissionMode;
      const result = await request('approval/respond', {
        approvalId: proposalId,
        decision: action,
        ...(permission && { permissionMode: permission }),
        context: context(),
      });
      // Reached only once the host has answered: after a failed request the plan stays and can be
      // answered again.
      sessions.forgetPlan(hostSessionId);
      // Status and action both follow the host: an approve that comes back as expired gives a
      // proposal marked expired and the action reject.
      const status = planStatusOf(action, result);
      return {
        // One that an earlier run of the application was told of is not known here.
        proposal: {
          ...(known?.id === proposalId ? known : waitingPlan({ ...resolution, id: proposalId })),
          status,
          updatedAt: new Date().toISOString(),
        },
        state: 'inactive',
        action: status === 'approved' ? 'approve' : 'reject',
        ...(permission && { targetPermissionMode: permission }),
      };
    },
    // Answers from the store alone, without a request to the host.
    plansPending({ hostSessionId }) {
      const plan = sessions.plan(hostSessionId);
      if (!plan) return { plans: [] };
      return { plans: [plan], state: 'awaiting_approval', kind: plan.kind };
    },
  };

  return {
    async refreshQueue(hostSessionId) {
      // An answer that is on its way already may be older than what has happened.
      await attaching.get(hostSessionId)?.catch(() => {});
      // The promise awaited above settles after its own delete, so this sends a new request or
      // joins one begun since. A failure leaves the queue as it was.
      await attach(hostSessionId).catch(() => {});
    },
    handles: (channel) => KEYS.has(channel),
    async invoke(channel, args) {
      const key = KEYS.get(channel);
      if (!key) throw internal(`remote backend has no handler for ${channel}`);
      // The key picks the handler and the shape of its arguments together, which the type checker
      // can't follow through a lookup, hence the cast.
      const handler = handlers[key] as (address: Address, ...rest: readonly unknown[]) => unknown;
      try {
        // The await matters: a promise returned bare would reject outside this try and reach the
        // window untranslated. A bad address is caught here, too.
        return await handler(addressOf(args), ...args);
      } catch (error) {
        throw toWindowError(error);
      }
    },
  };
}
