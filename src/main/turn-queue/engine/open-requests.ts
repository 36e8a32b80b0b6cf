import type { AgentEventEnvelope, ToolPermissionRequest } from '#shared/chat';
import type { RacpApprovalRequest, RacpApprovalResult, RacpInputRequest } from '#shared/racp';
import { trimLog } from './trim.ts';

/** Something that the agent waits for: leave to do something, or an answer. */
export interface OpenRequest {
  sessionId: string;
  approval?: RacpApprovalRequest;
  input?: RacpInputRequest;
  /** The call that waits; absent for a plan or goal, which outlives its turn. */
  toolCallId?: string;
  /** Of a plan or goal. */
  version?: number;
  /** How it was settled. The first result stands. */
  result?: RacpApprovalResult;
  /** An answer that is on its way. */
  answering?: Promise<void>;
}

/** Settled requests are remembered for those who answer late, but not for ever. */
const KEPT_REQUESTS = 500;

export function toolRequest(request: ToolPermissionRequest): [string, OpenRequest] {
  const { requestId: id, sessionId, reason, sessionScope, ...call } = request;
  const { toolCallId, toolName } = call;
  const summary = [reason, sessionScope].filter(Boolean).join(' ') || toolName;
  return [id, { sessionId, toolCallId, approval: { id, kind: 'tool', summary, ...call } }];
}

/** The request that an event makes, if it makes one. */
export function requestOf({
  sessionId,
  event,
  parentToolCallId,
}: AgentEventEnvelope): [string, OpenRequest] | undefined {
  if (event.type === 'tool_permission_request') return toolRequest(event.request);
  if (event.type === 'asktool_request') {
    const { requestId: id, toolCallId, questions } = event.request;
    return [id, { sessionId, toolCallId, input: { id, questions, toolCallId, parentToolCallId } }];
  }
  if (event.type === 'planning_state' && event.state === 'awaiting_approval' && event.proposalId) {
    const { proposalId: id, kind = 'plan', title, question, version } = event;
    const summary = title || question || '';
    return [id, { sessionId, version, approval: { id, kind, summary } }];
  }
  return undefined;
}

/** All that agents wait for. Each request is settled once, whoever answers it. */
export class OpenRequests {
  readonly #requests = new Map<string, OpenRequest>();

  /** `onSettled` is told of every result. */
  constructor(
    private readonly onSettled: (
      id: string,
      request: OpenRequest,
      result: RacpApprovalResult,
    ) => void,
  ) {}

  /** False for a request that is known already. */
  add(id: string, request: OpenRequest): boolean {
    if (this.#requests.has(id)) return false;
    this.#requests.set(id, request);
    trimLog(this.#requests, KEPT_REQUESTS, ({ result }) => result !== undefined);
    return true;
  }

  find(id: string): OpenRequest | undefined {
    return this.#requests.get(id);
  }

  pending(sessionId: string): OpenRequest[] {
    return [...this.#requests.values()].filter(
      (request) => request.sessionId === sessionId && !request.result,
    );
  }

  settle(id: string, result: RacpApprovalResult): void {
    const request = this.#requests.get(id);
    if (!request || request.result) return;
    request.result = result;
    this.onSettled(id, request, result);
  }

  /**
   * Gives an answer, and settles the request with it. Who comes second learns what came of the
   * first answer. When it cannot be given, the request stays open.
   */
  async answer(
    id: string,
    request: OpenRequest,
    result: RacpApprovalResult,
    give: () => Promise<void>,
  ): Promise<RacpApprovalResult> {
    if (request.result) return request.result;
    request.answering ??= give()
      .then(() => this.settle(id, result))
      .finally(() => {
        request.answering = undefined;
      });
    await request.answering;
    return request.result ?? result;
  }

  /** The call that waited has ended: its questions were answered, or nobody allowed it in time. */
  callEnded(sessionId: string, toolCallId: string): void {
    for (const [id, request] of this.#waiting(sessionId)) {
      if (request.toolCallId !== toolCallId) continue;
      this.settle(id, { status: request.input ? 'resolved' : 'expired' });
    }
  }

  /** All that ends with a turn. */
  turnEnded(sessionId: string): void {
    for (const [id] of this.#waiting(sessionId)) this.settle(id, { status: 'canceled' });
  }

  /** Requests of calls; a plan or goal is none. */
  #waiting(sessionId: string) {
    return [...this.#requests].filter(
      ([, request]) =>
        request.sessionId === sessionId && request.toolCallId !== undefined && !request.result,
    );
  }
}
