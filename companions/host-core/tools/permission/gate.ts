import { randomUUID } from 'node:crypto';
import type { PermissionDecision, PermissionSentence, ToolPermissionRequest } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { legible, legibleName } from '#shared/legible';
import { PERMISSION_TIMEOUT_MS } from '#shared/rpc';
import { createTexts } from '#shared/texts';
import { cutText, record } from '#shared/values';
import type { ToolPorts } from '../ports.ts';
import { type Grant, grantCovers, type PermissionQuestion } from './policy.ts';

/**
 * The longest text of the arguments that travels with a request. What must be judged as a whole may
 * not be longer.
 */
export const MAX_PREVIEW_CHARS = 100_000;

/** For logs, and for readers elsewhere who have no texts. */
const english = createTexts('en');
const inEnglish = ({ key, values }: PermissionSentence) => english.text(key, values);

type Asking = Pick<ToolPermissionRequest, 'sessionId' | 'toolCallId' | 'toolName'> & {
  turnId?: string;
  args: unknown;
};

interface Pending {
  request: ToolPermissionRequest;
  grant: Grant;
  /** Whether it would still be asked in the present mode. */
  isNeeded(): boolean;
  /** When nobody has decided, it is over. */
  settle(decision?: PermissionDecision): void;
  askedAt: number;
}

/** The card refuses by itself once its time is over, which may be told before our own time is. */
const LAST_MOMENT_MS = 1000;

/** For a command shell, a line that ends in CR LF does not end as it looks: its CR is a sign like others. */
const legibleToPrograms = (text: string) => legible(text.replaceAll('\r\n', '\\u000d\n'));

function previewOf(value: unknown, shown: (text: string) => string): unknown {
  if (typeof value === 'string') {
    const start = cutText(value, MAX_PREVIEW_CHARS);
    const left = value.length - start.length;
    return left > 0 ? `${shown(start)}\n… [${left} more characters]` : shown(start);
  }
  if (Array.isArray(value)) return value.map((entry) => previewOf(entry, shown));
  const members = record(value);
  if (!members) return value ?? null;
  return Object.fromEntries(
    Object.entries(members).map(([name, member]) => [legibleName(name), previewOf(member, shown)]),
  );
}

/**
 * Holds tool calls until the user has answered, and knows what is allowed for the rest of a chat.
 */
export class PermissionGate {
  readonly #notify: ToolPorts['notify'];
  readonly #noteUnanswered: ToolPorts['noteUnanswered'];
  readonly #pending = new Map<string, Pending>();
  readonly #grants = new Map<string, Grant[]>();

  constructor({ notify, noteUnanswered }: Pick<ToolPorts, 'notify' | 'noteUnanswered'>) {
    this.#notify = notify;
    this.#noteUnanswered = noteUnanswered;
  }

  /** Comes back once the call may run; throws a `CodedError` when it may not. */
  async pass(
    asking: Asking,
    question: PermissionQuestion,
    signal: AbortSignal,
    isNeeded = () => true,
  ): Promise<void> {
    const { sessionId, toolCallId, toolName, args, turnId } = asking;
    const { risk, reason, scope, grant } = question;
    if (this.#isGranted(sessionId, grant)) return;
    signal.throwIfAborted();

    const request = {
      requestId: randomUUID(),
      sessionId,
      toolCallId,
      toolName: legibleName(toolName),
      argsPreview: previewOf(args, question.isForProgram ? legibleToPrograms : legible),
      risk,
      reason: inEnglish(reason),
      sessionScope: inEnglish(scope),
      sentences: { reason, sessionScope: scope },
    };
    // Noted ahead, for the case that this program ends before the user answers.
    if (turnId) this.#noteUnanswered(turnId, true);
    const decision = await this.#ask({ request, grant, isNeeded }, signal);
    this.#notify('permissions.answered', { sessionId, toolCallId });
    if (turnId) this.#noteUnanswered(turnId, decision === undefined && !signal.aborted);
    signal.throwIfAborted();
    if (decision === undefined) {
      throw new CodedError(
        'PERMISSION_TIMEOUT',
        `The user did not answer whether ${toolName} may run, so it did not.`,
      );
    }
    if (decision === 'deny') {
      throw new CodedError(
        'TOOL_DENIED',
        `The user does not allow this ${toolName} call. Don't try to reach the same in another way; go on without it, or ask what they want instead.`,
      );
    }
  }

  pending(sessionId?: string): ToolPermissionRequest[] {
    return [...this.#pending.values()]
      .map(({ request }) => request)
      .filter((request) => !sessionId || request.sessionId === sessionId);
  }

  /** Answers a request; false when it is settled already or was never made. */
  resolve(requestId: string, decision: PermissionDecision): boolean {
    const answered = this.#pending.get(requestId);
    if (!answered) return false;
    const isLate = Date.now() - answered.askedAt >= PERMISSION_TIMEOUT_MS - LAST_MOMENT_MS;
    answered.settle(decision === 'deny' && isLate ? undefined : decision);
    if (decision === 'allow-session') {
      const { sessionId } = answered.request;
      this.#grants.set(sessionId, [...(this.#grants.get(sessionId) ?? []), answered.grant]);
      // Others that wait for the same leave have it now.
      for (const { request, grant, settle } of [...this.#pending.values()]) {
        if (request.sessionId === sessionId && grantCovers(answered.grant, grant)) {
          settle('allow-once');
        }
      }
    }
    return true;
  }

  /** Takes back what the user has allowed for the rest of the chat. */
  forget(sessionId: string): void {
    this.#grants.delete(sessionId);
  }

  /**
   * The user has chosen a mode, which takes the place of all that they have allowed before. Calls that
   * it lets run unasked wait no longer.
   */
  modeChosen(sessionId: string): void {
    this.forget(sessionId);
    for (const { request, isNeeded, settle } of [...this.#pending.values()]) {
      if (request.sessionId === sessionId && !isNeeded()) settle('allow-once');
    }
  }

  #isGranted(sessionId: string, wanted: Grant): boolean {
    return this.#grants.get(sessionId)?.some((grant) => grantCovers(grant, wanted)) ?? false;
  }

  /** The user's decision, or nothing when the call is aborted or nobody answers in time. */
  #ask(asked: Pick<Pending, 'request' | 'grant' | 'isNeeded'>, signal: AbortSignal) {
    const { request } = asked;
    return new Promise<PermissionDecision | undefined>((resolve) => {
      const settle = (decision?: PermissionDecision) => {
        if (!this.#pending.delete(request.requestId)) return;
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        resolve(decision);
      };
      const abort = () => settle();
      const timer = setTimeout(settle, PERMISSION_TIMEOUT_MS);
      signal.addEventListener('abort', abort);
      this.#pending.set(request.requestId, { ...asked, settle, askedAt: Date.now() });
      this.#notify('permissions.request', request);
    });
  }
}
