/*
 * Renders what the user has sent: attachments first, then the text with its files and addresses as
 * controls. A command is shown as typed rather than as the content it was expanded to, either as
 * one chip or split at the skills it names. Pieces of linked text carry their offsets as
 * `data-source-*` attributes, so a place on the screen can be traced back to the source.
 */
import './user-message-content.css';
import { Fragment } from 'react';
import { openFileReference, openReference, splitReferences } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { MessageAttachment, TranscriptMessage } from '#shared/chat';
import { useVerifiedReferences } from '../markdown/index.ts';
import { AttachmentImage, FileChip } from './file-chip.tsx';
import { RestOfMessage } from './rest-of-message.tsx';
import { commandPieces } from './skill-mentions.ts';

/**
 * Defined once outside the components, so its identity stays the same between renders. The result
 * is not awaited.
 */
const openFile = (path: string, mimeType?: string) => void openFileReference({ path, mimeType });

interface LinkedMessageTextProps {
  text: string;
  attachments?: MessageAttachment[] | undefined;
  /** The offset of the text in its message. */
  start?: number;
}

/** The user's text as it is, with files and addresses that can be opened. */
export function LinkedMessageText({ text, attachments, start = 0 }: LinkedMessageTextProps) {
  const { t } = useTranslator();
  const segments = useVerifiedReferences(text, attachments);
  // Runs along with the segments, each beginning where the last one ended. With a start of 5, "see
  // " gets 5 to 9 and "a.ts" 9 to 13. The offsets are also the keys, as two segments may have the
  // same text.
  let offset = start;
  return segments.map((segment) => {
    const from = offset;
    offset += segment.text.length;
    const range = { 'data-source-start': from, 'data-source-end': offset };
    if (segment.kind === 'text') {
      return (
        <span key={from} {...range}>
          {segment.text}
        </span>
      );
    }
    // Files become chips that open the path; other targets become a link that shows the text as it
    // was written.
    const { target, label } = segment;
    return target.kind === 'file' ? (
      <FileChip key={from} {...range} name={label} path={target.path} onOpen={openFile} />
    ) : (
      <TooltipButton
        key={from}
        {...range}
        className="chat-text-link"
        tooltip={t('chat.previewUrl')}
        ariaLabel={segment.text}
        onClick={() => openReference(target)}
      >
        {segment.text}
      </TooltipButton>
    );
  });
}

/** A command as it was typed. */
const CommandChip = ({ message: { command, content } }: { message: TranscriptMessage }) => (
  <code
    className="chat-command-chip"
    data-source-start={0}
    data-source-end={content.length}
    title={content}
  >
    {command}
  </code>
);

/** A prompt that names skills: these as chips, the rest of it as text. */
function SkillMentionText({ message }: { message: TranscriptMessage }) {
  const { command = '', attachments } = message;
  // For "/plan fix a.ts" with a mention from 0 to 5 this gives the chip "/plan" and the text " fix
  // a.ts" with start 5, so the offsets of its segments count from the whole command. Mentions that
  // do not fit give undefined, and the command is then shown as ordinary linked text.
  const pieces = commandPieces(message);
  if (!pieces) return <LinkedMessageText text={command} attachments={attachments} />;
  return pieces.map(({ text, start, skillId }) => (
    <Fragment key={start}>
      {skillId ? (
        <code className="chat-command-chip" title={skillId}>
          {text}
        </code>
      ) : (
        <LinkedMessageText text={text} attachments={attachments} start={start} />
      )}
    </Fragment>
  ));
}

/** The files that the text does not show already. */
function useSeparateAttachments({ content, attachments = [] }: TranscriptMessage) {
  const workspace = useAppStore((state) => state.workspace?.path);
  // Stands after the hook, which must run on every render, and spares splitting the text when
  // there is nothing to filter.
  if (attachments.length === 0) return attachments;
  // Collects the paths that the content refers to. It reads `content`, not the command that may be
  // on the screen in its place.
  const mentioned = new Set(
    splitReferences(content, workspace).map((segment) =>
      segment.kind === 'target' && segment.target.kind === 'file' ? segment.target.path : '',
    ),
  );
  // The comparison is exact: a file is left out only when a path in the text equals its `ref`; one
  // resolved to another spelling stays in the list.
  return attachments.filter(({ ref }) => !mentioned.has(ref));
}

export function UserMessageContent({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const { content, command, sessionMessage, attachments, skillMentions } = message;
  // Matters only for a command that the user typed here; a message from another session shows its
  // content even if it has a command. `CommandChip` marks the range of the whole content, while
  // `SkillMentionText` counts within the command.
  const CommandText = skillMentions?.length ? SkillMentionText : CommandChip;
  const separate = useSeparateAttachments(message);
  return (
    <>
      {separate.length > 0 && (
        <ul className="message-attachments" aria-label={t('chat.messageAttachments')}>
          {separate.map((attachment) => {
            // The key joins path and name, so the same file attached under two names still gives
            // two distinct entries.
            const { kind, name, ref, mimeType } = attachment;
            return (
              <li key={`${ref} ${name}`}>
                {kind === 'image' ? (
                  <AttachmentImage attachment={attachment} onOpenFile={openFile} />
                ) : (
                  <FileChip
                    name={name}
                    path={ref}
                    kind={kind}
                    mimeType={mimeType}
                    onOpen={openFile}
                  />
                )}
              </li>
            );
          })}
        </ul>
      )}
      {content && (
        <div className="user-text">
          {command !== undefined && !sessionMessage ? (
            <CommandText message={message} />
          ) : (
            <LinkedMessageText text={content} attachments={attachments} />
          )}
          <RestOfMessage message={message} />
        </div>
      )}
    </>
  );
}
