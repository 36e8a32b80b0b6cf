import { randomUUID } from 'node:crypto';
import { createInOrder } from '#main/core';
import { CodedError } from '#shared/errors';
import type { ExtensionUiPrompt } from '#shared/ipc';
import type { ExtensionUiResponse } from '#shared/sidecar';

/** The answer to a dismissed question. A confirmation then counts as refused. */
const dismissedResponse = (kind: string): ExtensionUiResponse => ({
  kind,
  cancelled: true,
  ...(kind === 'confirm' && { value: false }),
});

function responseFor(kind: string, value: unknown): ExtensionUiResponse {
  if (kind === 'confirm') return { kind, value: value === true };
  return { kind, ...(typeof value === 'string' && { value }) };
}

/** The extension that asks, and the session that it does so in. */
export type Asker = Pick<ExtensionUiPrompt, 'sessionId' | 'extensionId' | 'extensionLabel'>;
type Request = ExtensionUiPrompt['request'];

export interface PromptOptions {
  /** Shows a question, or takes it away again. */
  show(prompt: ExtensionUiPrompt): void;
  /** Counted from when the question is shown. */
  timeoutMs: number;
}

/** Questions of extensions: of each session, the user sees one at a time. */
export function createPrompts({ show, timeoutMs }: PromptOptions) {
  const inOrder = createInOrder<string>();
  const uiRequests = new Map<string, { sessionId: string; end: AbortController }>();
  const pending = new Map<string, { prompt: ExtensionUiPrompt; settle(value?: unknown): void }>();

  const keyOf = ({ sessionId, extensionId }: Asker, requestId: string) =>
    JSON.stringify([sessionId, extensionId, requestId]);

  function showPrompt(
    asker: Asker,
    request: Request,
    signal: AbortSignal,
  ): Promise<ExtensionUiResponse> {
    const { kind } = request;
    if (signal.aborted) return Promise.resolve(dismissedResponse(kind));
    const prompt: ExtensionUiPrompt = { ...asker, request, promptId: randomUUID() };
    return new Promise((resolve) => {
      const finish = (answer: ExtensionUiResponse) => {
        if (!pending.delete(prompt.promptId)) return;
        clearTimeout(timer);
        signal.removeEventListener('abort', dismiss);
        show({ ...prompt, cancelled: true });
        resolve(answer);
      };
      const dismiss = () => finish(dismissedResponse(kind));
      const timer = setTimeout(dismiss, timeoutMs).unref();
      const settle = (value: unknown) => finish(responseFor(kind, value));
      signal.addEventListener('abort', dismiss, { once: true });
      pending.set(prompt.promptId, { prompt, settle });
      show(prompt);
    });
  }

  return {
    /** `requestId` is the extension's own name for the question, by which it can withdraw it. */
    async ask(
      asker: Asker,
      request: Request,
      requestId: string = randomUUID(),
    ): Promise<ExtensionUiResponse> {
      const { sessionId } = asker;
      const key = keyOf(asker, requestId);
      if (uiRequests.has(key)) {
        throw new CodedError('INVALID_ARGUMENT', 'Duplicate extension UI request');
      }
      const end = new AbortController();
      uiRequests.set(key, { sessionId, end });
      // A withdrawn question does not wait for those before it.
      const withdrawn = new Promise<ExtensionUiResponse>((resolve) =>
        end.signal.addEventListener('abort', () => resolve(dismissedResponse(request.kind))),
      );
      const answer = inOrder(sessionId, () => showPrompt(asker, request, end.signal));
      try {
        return await Promise.race([answer, withdrawn]);
      } finally {
        uiRequests.delete(key);
      }
    },

    withdraw(asker: Asker, requestId: string): void {
      uiRequests.get(keyOf(asker, requestId))?.end.abort();
    },

    cancelPrompts(sessionId: string): void {
      for (const question of [...uiRequests.values()]) {
        if (question.sessionId === sessionId) question.end.abort();
      }
    },

    /** False when nobody waits for the answer any more. */
    respond(promptId: string, value: unknown): boolean {
      const open = pending.get(promptId);
      open?.settle(value);
      return open !== undefined;
    },

    /** For a page that has just been loaded. */
    showAgain(): void {
      for (const { prompt } of pending.values()) show(prompt);
    },
  };
}
