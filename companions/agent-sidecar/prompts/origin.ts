import type { CollaborationOrigin } from '#shared/chat';

/** A prompt as the model reads it: one that another session sent says so. */
export function promptText(content: string, origin: CollaborationOrigin | undefined): string {
  if (!origin) return content;
  const { kind, sourceTitle, sourceSessionId } = origin;
  const title = JSON.stringify(sourceTitle);
  return `[A ${kind} from the agent of another session, ${title} (${sourceSessionId}), not from the user]\n\n${content}`;
}
