import { create } from 'zustand';
import { api } from '#renderer/foundation';
import type { ExtensionStatusEvent, ExtensionUiPrompt } from '#shared/ipc';

interface ExtensionNews {
  /** Questions in the order in which they came, of all sessions. */
  prompts: readonly ExtensionUiPrompt[];
  /** What extensions say about sessions at the moment. */
  statuses: readonly ExtensionStatusEvent[];
}

/** What the agent's extensions ask and tell the user. */
export const useExtensionNews = create<ExtensionNews>()(() => ({ prompts: [], statuses: [] }));

function removePrompt(promptId: string): void {
  useExtensionNews.setState(({ prompts }) => ({
    prompts: prompts.filter((prompt) => prompt.promptId !== promptId),
  }));
}

/** A prompt that comes twice, as it does for a page that was loaded anew, is asked once. */
export function receivePrompt(prompt: ExtensionUiPrompt): void {
  const { prompts } = useExtensionNews.getState();
  if (prompt.cancelled) removePrompt(prompt.promptId);
  else if (!prompts.some(({ promptId }) => promptId === prompt.promptId)) {
    useExtensionNews.setState({ prompts: [...prompts, prompt] });
  }
}

/** A new text takes the place of the old one, and an empty one removes it. */
export function receiveStatus(status: ExtensionStatusEvent): void {
  const isSame = (other: ExtensionStatusEvent) =>
    other.sessionId === status.sessionId &&
    other.extensionId === status.extensionId &&
    other.key === status.key;
  useExtensionNews.setState(({ statuses }) => {
    if (!status.text) return { statuses: statuses.filter((other) => !isSame(other)) };
    if (!statuses.some(isSame)) return { statuses: [...statuses, status] };
    return { statuses: statuses.map((other) => (isSame(other) ? status : other)) };
  });
}

/** Without a value, the question is dismissed. The main process ends one that can't be answered. */
export function answerPrompt({ promptId }: ExtensionUiPrompt, value?: string | boolean): void {
  removePrompt(promptId);
  api.respondExtensionPrompt({ promptId, value }).catch(() => {});
}
