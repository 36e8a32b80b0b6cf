import { Chip, ReadIcon } from '#renderer/kit';
import type { TranscriptMessage } from '#shared/chat';
import { commandPieces } from './skill-mentions.ts';

/** The text as it was typed, and what was sent along with it. */
export function UserMessageContent({ message }: { message: TranscriptMessage }) {
  const { content, command, attachments = [] } = message;
  const pieces = command === undefined ? undefined : commandPieces(message);
  return (
    <>
      {attachments.length > 0 && (
        <p className="message-attachments">
          {attachments.map(({ ref, name }) => (
            <Chip key={ref} icon={ReadIcon} title={ref}>
              {name}
            </Chip>
          ))}
        </p>
      )}
      {content && <p className="user-text">{pieces ? command : content}</p>}
    </>
  );
}
