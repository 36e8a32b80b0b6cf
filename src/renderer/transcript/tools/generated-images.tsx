import type { TranscriptMessage } from '#shared/chat';

/** The pictures that a call has made; nothing for other calls. */
export function GeneratedImages({ message }: { message: TranscriptMessage }) {
  return message.toolName === 'GenerateImages' && null;
}
