import type { PermissionMode } from '#shared/chat';
import type { QueueRecord } from '#shared/host';
import { RacpError, type RacpTurn } from '#shared/racp';
import { record } from '#shared/values';
import { trimLog } from './trim.ts';

export function requestOfStored(stored: QueueRecord): TurnRequestKey {
  const { idempotencyKey, inputHash } = stored;
  return { subject: String(record(stored.principal)?.subject), idempotencyKey, inputHash };
}

export interface HostedTurn extends Omit<RacpTurn, 'queuePosition'> {
  /** The turn's id where the agent runs, once it has one. */
  runtimeId?: string;
  /** Set on a turn that may do no more than this without asking, whatever its session may. */
  limit?: PermissionMode | undefined;
  /** The message of another session that waits until the user goes on in its own. */
  isLeftToUser?: boolean;
  /** Set on a turn that did not have to wait: done when the agent has taken it. */
  started?: Promise<void>;
}

/** Turns that are over are remembered for those who still ask for them, but not for ever. */
const KEPT_TURNS = 500;

/** The key of a request for a turn: its author, their key, and a digest of the content. */
export interface TurnRequestKey {
  subject: string;
  idempotencyKey: string | undefined;
  inputHash: string;
}

const isOver = ({ status }: HostedTurn) => status !== 'queued' && status !== 'running';
const keyOf = ({ subject, idempotencyKey }: TurnRequestKey) =>
  JSON.stringify([subject, idempotencyKey]);

/** The turns of all sessions, by each of their ids and by the requests that made them. */
export class HostedTurns {
  readonly #byId = new Map<string, HostedTurn>();
  readonly #byRequest = new Map<string, { turn: HostedTurn; inputHash: string }>();

  find(id: string): HostedTurn | undefined {
    return this.#byId.get(id);
  }

  /** Fails with "NOT_FOUND". */
  get(id: string): HostedTurn {
    const turn = this.#byId.get(id);
    if (!turn) throw new RacpError('NOT_FOUND', `turn ${id} is unknown`);
    return turn;
  }

  add(id: string, turn: HostedTurn): void {
    this.#byId.set(id, turn);
    trimLog(this.#byId, KEPT_TURNS, isOver);
  }

  /** The turn that an earlier request with the same key has made. */
  repeated(request: TurnRequestKey): HostedTurn | undefined {
    const known = request.idempotencyKey && this.#byRequest.get(keyOf(request));
    if (!known) return undefined;
    if (known.inputHash === request.inputHash) return known.turn;
    throw new RacpError(
      'IDEMPOTENCY_CONFLICT',
      'the idempotency key was reused with different input',
    );
  }

  isRepeated(request: TurnRequestKey): boolean {
    return request.idempotencyKey !== undefined && this.#byRequest.has(keyOf(request));
  }

  remember(request: TurnRequestKey, turn: HostedTurn): void {
    if (!request.idempotencyKey) return;
    this.#byRequest.set(keyOf(request), { turn, inputHash: request.inputHash });
    trimLog(this.#byRequest, KEPT_TURNS, ({ turn }) => isOver(turn));
  }

  /** The same request may make a new turn. */
  forget(request: TurnRequestKey): void {
    this.#byRequest.delete(keyOf(request));
  }
}
