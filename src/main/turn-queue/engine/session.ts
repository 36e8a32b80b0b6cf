import { randomUUID } from 'node:crypto';
import { type PermissionMode, stricterPermission } from '#shared/chat';
import { messageOf, stableCode } from '#shared/errors';
import type { QueueRecord } from '#shared/host';
import {
  RACP_DEFAULT_LIMITS,
  RacpError,
  type RacpPrincipal,
  type RacpRemoteError,
  type RacpTurn,
  type RacpTurnEnd,
} from '#shared/racp';
import type { EventStream } from './events.ts';
import type { QueueEntry, SessionSummary, TurnInput, TurnPorts } from './ports.ts';
import {
  type HostedTurn,
  type HostedTurns,
  requestOfStored,
  type TurnRequestKey,
} from './turns.ts';
import { WaitingTurns } from './waiting-turns.ts';

/** A turn that the engine has admitted, and starts when its time has come. */
interface AdmittedTurn extends HostedTurn {
  input: TurnInput;
  permissionMode: PermissionMode;
  /** Set on turns that were moved to the front. */
  priority?: number;
  isStored?: boolean;
  mayWait?: boolean;
  /** The user has written the prompt in the archived session, where they go on. */
  isForArchived?: boolean;
  /** The turn before it has ended early, only to make room. */
  interrupts?: boolean;
  /** The turn could not start, and its text may or may not have reached the transcript. */
  isInDoubt?: boolean;
}

const { maxQueuedTurnsPerSession } = RACP_DEFAULT_LIMITS;

const codeOf = (error: unknown) =>
  error instanceof RacpError ? error.code : (stableCode(error) ?? 'INTERNAL');

const conflict = (message: string) => new RacpError('CONFLICT', message);

/** The turns of one session: one runs, the others wait. */
export class HostedSession {
  readonly #queue = new WaitingTurns<AdmittedTurn>();
  /** The turn that runs or is being started. */
  #active?: HostedTurn;
  /**
   * Why the queue stands still although the session is free: somebody has to look at it first,
   * since it comes from an earlier run or sign-in; its first turn could not start; or the turn
   * before it has failed, on whose work it may build.
   */
  #hold?: 'resting' | 'failed' | 'unfinished';
  /**
   * What waits until the user goes on here, even if the session is free: after their Stop, what other
   * sessions send; when they have put it away, everything.
   */
  #leftToUser?: 'messages' | 'all';
  /** Done when the latest turn out of the queue runs, or could not start. */
  #delivery?: Promise<void>;
  /** How many have run out of it. */
  #deliveries = 0;
  /** How many turns are just taking the place of earlier ones. */
  #replacements = 0;
  /** The turn that runs, or ran last, is to end early for another that was moved to the front. */
  #makesRoom = false;
  /** The last end that was told. It may come before the engine has learnt the turn's id. */
  #lastEnd?: { runtimeId: string; status: RacpTurnEnd; error?: RacpRemoteError };
  /** Turns that were refused, though the store may have taken them when its answer got lost. */
  readonly #refused = new Set<string>();
  #line: Promise<unknown> = Promise.resolve();

  constructor(
    readonly id: string,
    readonly events: EventStream,
    private readonly turns: HostedTurns,
    private readonly ports: TurnPorts,
  ) {}

  get isRunning(): boolean {
    return this.#active !== undefined;
  }

  /** A turn as others see it. */
  view({ id, sessionId, status, messageId, startedAt, error }: HostedTurn): RacpTurn {
    const place = this.#queue.all.findIndex((queued) => queued.id === id);
    return {
      id,
      sessionId,
      status,
      ...(place >= 0 && { queuePosition: place + 1 }),
      ...(messageId && { messageId }),
      ...(startedAt && { startedAt }),
      ...(error && { error }),
    };
  }

  entries(): QueueEntry[] {
    return this.#queue.all.map((turn) => {
      const { text: content, ...input } = turn.input;
      const { priority } = turn;
      return {
        turn: this.view(turn),
        content,
        ...input,
        ...(priority !== undefined && { priority }),
      };
    });
  }

  /**
   * Takes up what an earlier run has left, in its order. Nothing counts as moved to the front any
   * more: who wants one sent at once can ask for it again, and so lets the queue go on.
   */
  restore(records: QueueRecord[]): void {
    const turns = records.map((stored): AdmittedTurn => {
      const { id, content: text, messageId, sessionMessageId, attachments } = stored;
      const { permissionMode } = stored;
      const turn: AdmittedTurn = {
        id,
        sessionId: this.id,
        status: 'queued',
        ...(messageId && { messageId }),
        input: {
          text,
          ...(messageId && { messageId }),
          ...(sessionMessageId && { sessionMessageId }),
          ...(attachments && { attachments }),
        },
        // Its request may have set this, rather than the session.
        limit: permissionMode ?? 'ask',
        permissionMode: permissionMode ?? 'ask',
        isStored: true,
      };
      this.turns.add(id, turn);
      this.turns.remember(requestOfStored(stored), turn);
      return turn;
    });
    this.#queue.restore(turns);
    for (const { id, priority } of records.toReversed()) {
      if (priority !== undefined) this.ports.queueStore.demote(id).catch(() => {});
    }
    this.#hold = 'resting';
    this.#queueChanged();
  }

  /** Starts a turn when the session is free, else queues it. */
  admit(
    principal: RacpPrincipal,
    request: TurnRequestKey,
    {
      input,
      mayWait,
      permissionMode,
    }: { input: TurnInput; mayWait: boolean; permissionMode?: PermissionMode | undefined },
  ): Promise<HostedTurn> {
    return this.#inLine(async () => {
      const summary = await this.ports.sessions.get(this.id);
      if (!summary) throw new RacpError('NOT_FOUND', `session ${this.id} is unknown`);
      const repeated = this.turns.repeated(request);
      if (repeated) return repeated;

      const isOfUser = input.sessionMessageId === undefined;
      const turn: AdmittedTurn = {
        id: randomUUID(),
        sessionId: this.id,
        status: 'queued',
        ...(input.messageId && { messageId: input.messageId }),
        input,
        mayWait,
        isForArchived: isOfUser && summary.isArchived === true,
        limit: permissionMode,
        permissionMode:
          (principal.pairedDevice && stricterPermission(summary.permissionMode, permissionMode)) ||
          'ask',
      };
      const wait = () => this.#enqueue(turn, principal, request);
      turn.isLeftToUser = !isOfUser && (summary.isArchived === true || this.#isLeftToUser(turn));
      // A queue that stands still keeps only those who join it.
      const isNext = mayWait ? this.#queue.length === 0 : !this.#due(summary);
      if (!turn.isLeftToUser && isNext && !this.#isOccupied(summary)) {
        turn.started = this.#startAtOnce(turn, request, mayWait ? wait : undefined);
      } else if (mayWait) {
        await wait();
      } else {
        throw new RacpError('AGENT_BUSY', 'the session is busy');
      }
      this.turns.add(turn.id, turn);
      this.turns.remember(request, turn);
      if (isOfUser && (this.#leftToUser || this.#hold === 'resting' || summary.isArchived)) {
        this.#followUser(turn);
        void this.deliverNext();
      }
      return turn;
    });
  }

  /**
   * Has `begin` put a turn in the place of earlier ones, and starts no other meanwhile.
   * "AGENT_BUSY" when a turn of the queue was due: it must not be cut off with what stood before
   * it.
   */
  async replace<Result>(begin: () => Promise<Result>): Promise<Result> {
    const before = this.#deliveries;
    if (this.#queue.length > 0) await this.deliverNext();
    await this.#delivery;
    if (this.#deliveries > before) throw new RacpError('AGENT_BUSY', 'a queued turn came first');
    this.#replacements += 1;
    try {
      return await begin();
    } finally {
      this.#replacements -= 1;
      void this.deliverNext();
    }
  }

  /** Starts the next turn of the queue when the session is free for it. Never fails. */
  async deliverNext(): Promise<void> {
    const next = await this.#inLine(async () => {
      if (this.#queue.length === 0) return undefined;
      const summary = await this.ports.sessions.get(this.id).catch(() => null);
      if (!summary || this.#isOccupied(summary)) return undefined;
      const turn = await this.#settleDoubts(summary);
      if (!turn) return undefined;
      this.#queue.remove(turn);
      const started = this.#start(turn);
      this.#delivery = started.then(
        () => {
          this.#deliveries += 1;
        },
        () => {},
      );
      this.#queueChanged();
      return { turn, started };
    });
    try {
      await next?.started;
    } catch (error) {
      if (next) await this.#notStarted(next.turn, error);
    }
  }

  /** Holds the waiting turns back until the user has looked at them. */
  rest(): void {
    if (this.#queue.length > 0) this.#hold = 'resting';
    this.leaveToUser('messages');
  }

  /** Leaves what other sessions send, or all that waits, until the user goes on here. */
  leaveToUser(what: 'messages' | 'all'): void {
    if (this.#leftToUser !== 'all') this.#leftToUser = what;
  }

  /** Lets the queue go on, once somebody has looked at it. */
  resume(): void {
    this.#hold = undefined;
    this.#leftToUser = undefined;
    void this.deliverNext();
  }

  /** Somebody who may start turns has come to the session, and need not know that one has failed. */
  attended(): void {
    if (this.#hold === 'unfinished') return;
    this.#hold = undefined;
    void this.deliverNext();
  }

  /** Tries the first turn again: the obstacle may be gone. */
  retry(): void {
    if (this.#hold === 'failed') this.#hold = undefined;
    for (const id of this.#refused) {
      this.ports.queueStore.remove(id).then(
        () => this.#refused.delete(id),
        () => {},
      );
    }
    void this.deliverNext();
  }

  /** Takes a waiting turn out of the queue; answers nothing when no such turn waits. */
  cancel(isMeant: (turn: AdmittedTurn) => boolean): Promise<HostedTurn | undefined> {
    return this.#inLine(async () => {
      const turn = this.#queue.all.find(isMeant);
      if (!turn) return undefined;
      await this.ports.queueStore.remove(turn.id);
      this.#queue.remove(turn);
      turn.status = 'canceled';
      this.events.publish('turn.canceled', { turn: this.view(turn) });
      this.#queueChanged();
      return turn;
    });
  }

  /** Puts a waiting turn behind the last one that was moved to the front. */
  prioritize(turnId: string): Promise<void> {
    return this.#inLine(async () => {
      const turn = this.#queue.find(turnId);
      if (!turn) throw conflict('only a queued turn can be prioritized');
      if (turn.priority !== undefined) throw conflict('the turn is already prioritized');
      const { nextPriority } = this.#queue;
      turn.priority = (await this.ports.queueStore.prioritize(turnId)) ?? nextPriority;
      this.#queue.remove(turn);
      this.#queue.insert(turn);
      this.#makesRoom ||= this.isRunning;
      this.#queueChanged();
      this.resume();
    });
  }

  /**
   * Lets a waiting turn change places with its neighbour. Turns at the front stay where they are.
   */
  reorder(turnId: string, direction: 'up' | 'down'): Promise<boolean> {
    return this.#inLine(async () => {
      const turn = this.#queue.find(turnId);
      if (!turn) throw conflict('only a queued turn can be reordered');
      const neighbour = this.#queue.neighbourOf(turn, direction);
      if (!neighbour) return false;
      if (!(await this.ports.queueStore.reorder(turnId, direction))) return false;
      this.#queue.swap(turn, neighbour);
      this.#queueChanged();
      this.resume();
      return true;
    });
  }

  /** The agent has begun a turn. One that the engine did not start takes its place here. */
  begun(runtimeId: string): void {
    const active = this.#active;
    const isKnown = active && (!active.runtimeId || active.runtimeId === runtimeId);
    if (isKnown || this.#lastEnd?.runtimeId === runtimeId) return;
    // The agent runs one turn at a time, so the other is over.
    if (active) this.#close(active, 'interrupted');
    const startedAt = new Date().toISOString();
    const turn: HostedTurn = {
      id: runtimeId,
      sessionId: this.id,
      status: 'running',
      startedAt,
      runtimeId,
    };
    this.#active = turn;
    this.turns.add(runtimeId, turn);
    // Somebody has asked for another answer, or approved a plan.
    this.#followUser();
    this.#goOn();
    this.events.publish('turn.started', { turn: this.view(turn) });
  }

  /** A turn has ended where the agent runs. Telling it twice does no harm. */
  ended(runtimeId: string, status: RacpTurnEnd, error?: RacpRemoteError): void {
    if (this.#active?.runtimeId === runtimeId) this.#close(this.#active, status, error);
    else {
      this.#lastEnd = { runtimeId, status, ...(error && { error }) };
      // It may turn out only when a turn is recorded that it has not done its work.
      if (!this.#active) this.#restAfter(status);
    }
  }

  /**
   * Admissions and changes of the queue, one after the other. A step may read and write records,
   * but must not wait for a turn to start: whoever keeps the turn waiting may wait for this line.
   */
  #inLine<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#line.then(step);
    this.#line = result.catch(() => {});
    return result;
  }

  /**
   * The user goes on here, and what other sessions have sent follows, also that of an earlier run. What
   * they have queued themselves before this `turn` may still have to be looked at.
   */
  #followUser(turn?: AdmittedTurn): void {
    this.#leftToUser = undefined;
    const isOwn = (queued: AdmittedTurn) => queued !== turn && !queued.input.sessionMessageId;
    if (this.#hold === 'resting' && !this.#queue.all.some(isOwn)) this.#hold = undefined;
  }

  #isLeftToUser({ input, priority }: AdmittedTurn): boolean {
    const isMessage = input.sessionMessageId !== undefined && priority === undefined;
    return this.#leftToUser === 'all' || (this.#leftToUser === 'messages' && isMessage);
  }

  /** The first turn that need not wait for the user. */
  get #next(): AdmittedTurn | undefined {
    return this.#queue.all.find((turn) => !this.#isLeftToUser(turn));
  }

  /**
   * The waiting turn that starts as soon as the session is free. In an archived one, only what the
   * user has written there since, or moved to the front, does.
   */
  #due({ isArchived }: SessionSummary): AdmittedTurn | undefined {
    if (this.#hold) return undefined;
    const mayBegin = ({ isForArchived, priority }: AdmittedTurn) =>
      !isArchived || isForArchived || priority !== undefined;
    return this.#queue.all.find((turn) => !this.#isLeftToUser(turn) && mayBegin(turn));
  }

  #isOccupied({ planningState }: SessionSummary): boolean {
    return (
      this.isRunning ||
      this.#replacements > 0 ||
      planningState === 'awaiting_approval' ||
      this.ports.runtime.isBusy(this.id)
    );
  }

  /** A turn runs: the queue follows it in its order, unless nobody has looked at it yet. */
  #goOn(): void {
    if (this.#hold !== 'resting') this.#hold = undefined;
  }

  /**
   * What the user has queued may need what the turn before it was to do. A prompt that was sent ahead
   * is meant to start in any case.
   */
  #restAfter(status: RacpTurnEnd): void {
    if (status !== 'completed') this.#makesRoom = false;
    // An agent that does not stop is ended, and a failure is the first that is told of it.
    if (status === 'interrupted' && this.#hold === 'unfinished') this.#hold = undefined;
    const next = this.#next;
    const isMeantToFollow = !next?.input.sessionMessageId && next?.priority === undefined;
    if (status === 'failed' && next && isMeantToFollow) this.#hold ??= 'unfinished';
  }

  #queueChanged(): void {
    this.ports.onQueueChange(this.id, this.entries());
  }

  async #enqueue(
    turn: AdmittedTurn,
    principal: RacpPrincipal,
    { idempotencyKey, inputHash }: TurnRequestKey,
  ): Promise<void> {
    if (this.#queue.length >= maxQueuedTurnsPerSession) {
      const details = { queueFull: true, maxQueuedTurnsPerSession };
      throw new RacpError('AGENT_BUSY', 'the session queue is full', { details });
    }
    const { text: content, ...input } = turn.input;
    const { id, sessionId, permissionMode } = turn;
    const record = {
      id,
      sessionId,
      principal,
      ...(idempotencyKey && { idempotencyKey }),
      inputHash,
      content,
      ...input,
      permissionMode,
    };
    // The turn is added before it is stored, so that a reader of the store can't take the turn for
    // an abandoned one.
    this.turns.add(id, turn);
    await this.ports.queueStore.push(record).catch((error) => {
      this.#refused.add(id);
      turn.status = 'failed';
      throw error;
    });
    turn.isStored = true;
    // The queue no longer rests once what it rested for has left it.
    if (this.#queue.length === 0) this.#hold = undefined;
    this.#queue.append(turn);
    this.events.publish('turn.queued', { turn: this.view(turn) });
    this.#queueChanged();
  }

  /** When it fails, the turn keeps the session until `#withdraw`. */
  async #start(turn: AdmittedTurn): Promise<void> {
    const { text: content, ...input } = turn.input;
    this.#active = turn;
    turn.status = 'running';
    turn.startedAt = new Date().toISOString();
    turn.interrupts = this.#makesRoom;
    this.#makesRoom = false;
    const { turnId } = await this.ports.runtime.prompt({
      sessionId: this.id,
      content,
      ...input,
      ...(turn.isStored && { queuedId: turn.id }),
      ...(turn.mayWait && { mayHaveWaited: true }),
      ...(turn.interrupts && { interrupts: true }),
      effectivePermissionMode: turn.permissionMode,
    });
    turn.runtimeId = turnId;
    this.turns.add(turnId, turn);
    this.#goOn();
    this.events.publish('turn.started', { turn: this.view(turn) });
    const end = this.#lastEnd;
    if (end?.runtimeId !== turnId) return;
    this.#close(turn, end.status, end.error);
    void this.deliverNext();
  }

  #withdraw(turn: AdmittedTurn): void {
    this.#active = undefined;
    this.#makesRoom ||= turn.interrupts === true;
    turn.status = 'queued';
    turn.startedAt = undefined;
  }

  /**
   * Starts a turn that need not wait, but `wait`s with it when another comes before it after all.
   */
  async #startAtOnce(
    turn: AdmittedTurn,
    request: TurnRequestKey,
    wait?: () => Promise<void>,
  ): Promise<void> {
    try {
      await this.#start(turn).catch((error) => {
        this.#withdraw(turn);
        if (!wait || !this.#cameSecond(error)) throw error;
        return this.#inLine(wait);
      });
    } catch (error) {
      this.turns.forget(request);
      this.#fail(turn, error);
      throw error;
    }
  }

  /** Another turn took the session first. The engine is kicked when that one ends. */
  #cameSecond(error: unknown): boolean {
    return codeOf(error) === 'AGENT_BUSY' && this.ports.runtime.isBusy(this.id);
  }

  /**
   * Deals with a turn that could not start. A prompt of the user stays, and those behind it wait
   * too. The message of another session fails, and makes room for the next.
   */
  async #notStarted(turn: AdmittedTurn, error: unknown): Promise<void> {
    if (this.#cameSecond(error)) {
      this.#withdraw(turn);
      this.#putBack(turn);
      return;
    }
    const isOver = turn.input.sessionMessageId !== undefined && codeOf(error) !== 'AGENT_BUSY';
    if (isOver) await this.ports.queueStore.remove(turn.id).catch(() => {});
    const stillWaits = !isOver && (await this.#stillWaits(turn));
    this.#withdraw(turn);
    if (stillWaits === false) {
      this.#fail(turn, error);
    } else {
      turn.isInDoubt = stillWaits === undefined;
      await this.#demote(turn);
      this.#putBack(turn);
    }
    this.ports.onStartFailed?.(this.id, error);
    if (isOver) void this.deliverNext();
    // The next user to sign in may be somebody else.
    else this.#hold = codeOf(error) === 'auth_required' ? 'resting' : 'failed';
  }

  /**
   * Takes a turn's priority away after its start has failed, so that its user can edit it, move it,
   * or ask again for it to be sent at once.
   */
  async #demote(turn: AdmittedTurn): Promise<void> {
    if (turn.priority === undefined) return;
    await this.ports.queueStore.demote(turn.id).catch(() => {});
    turn.priority = undefined;
  }

  /** Whether the text has yet to reach the transcript. Nothing when that cannot be told now. */
  async #stillWaits({ id }: AdmittedTurn): Promise<boolean | undefined> {
    return this.ports.queueStore.has(this.id, id).catch(() => undefined);
  }

  /**
   * The turn to deliver now, if there is one. Takes out those before it whose text has reached the
   * transcript although their start failed.
   */
  async #settleDoubts(summary: SessionSummary): Promise<AdmittedTurn | undefined> {
    for (let due = this.#due(summary); due; due = this.#due(summary)) {
      if (!due.isInDoubt) return due;
      const stillWaits = await this.#stillWaits(due);
      if (stillWaits === undefined) return undefined;
      due.isInDoubt = false;
      if (stillWaits) continue;
      this.#queue.remove(due);
      this.#fail(due, new RacpError('AGENT_UNAVAILABLE', 'the turn was lost while it began'));
      this.#queueChanged();
    }
    return undefined;
  }

  #putBack(turn: AdmittedTurn): void {
    this.#queue.insert(turn);
    this.#queueChanged();
  }

  #fail(turn: AdmittedTurn, error: unknown): void {
    const code = codeOf(error);
    this.#finish(turn, 'failed', new RacpError(code, messageOf(error)).toRemoteError(turn.id));
  }

  #close(turn: HostedTurn, status: RacpTurnEnd, error?: RacpRemoteError): void {
    this.#active = undefined;
    this.#restAfter(status);
    this.#finish(turn, status, error);
  }

  #finish(turn: HostedTurn, status: RacpTurnEnd, error?: RacpRemoteError): void {
    turn.status = status;
    if (error) turn.error = error;
    this.events.publish(`turn.${status}`, { turn: this.view(turn) });
  }
}
