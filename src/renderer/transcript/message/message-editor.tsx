/*
 * A form that edits a prompt in place. It keeps no text of its own: each change goes to the `edit`
 * object it is given, and the new text comes back from there. Keys and buttons lead to the same
 * `submit` and `cancel`.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import { hasText } from '#shared/chat';
import type { MessageEdit } from './use-message-edit.ts';

const MIN_ROWS = 3;
const MAX_ROWS = 12;
const IS_COMPOSING_KEY_CODE = 229;

/** A prompt in the place where it stands, to be rewritten and sent again. */
export function MessageEditor({ edit, hasFiles }: { edit: MessageEdit; hasFiles: boolean }) {
  const { t } = useTranslator();
  const { text = '', isSubmitting, change, cancel, submit } = edit;
  const field = useRef<HTMLTextAreaElement>(null);
  // Runs once on opening: focuses the field and puts the caret behind the last character, so that
  // writing goes on at the end.
  useEffect(() => {
    const { length } = field.current?.value ?? '';
    field.current?.focus();
    field.current?.setSelectionRange(length, length);
  }, []);

  const handleKey = (event: KeyboardEvent) => {
    // While an input method composes, Enter accepts its proposal and Escape drops it; neither may
    // send or close the editor.
    if (event.nativeEvent.isComposing || event.keyCode === IS_COMPOSING_KEY_CODE) return;
    const isSubmit = event.key === 'Enter' && (event.metaKey || event.ctrlKey);
    // A plain Enter passes through here and makes a new line.
    if (event.key !== 'Escape' && !isSubmit) return;
    event.preventDefault();
    event.stopPropagation();
    // This way goes past the disabled button, so `submit` itself has to refuse an empty prompt
    // without files, as `useMessageEdit` does.
    if (isSubmit) submit();
    else cancel();
  };
  // Grows with the line breaks within the limits: 1 line gives 3 rows, 7 give 7, and 40 give 12.
  // Long lines that wrap are not counted.
  const rows = Math.max(MIN_ROWS, Math.min(MAX_ROWS, text.split('\n').length));
  return (
    <form
      className="message-editor"
      aria-busy={isSubmitting}
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <textarea
        ref={field}
        aria-label={t('chat.editMessage')}
        rows={rows}
        value={text}
        disabled={isSubmitting}
        spellCheck={false}
        autoCorrect="off"
        autoCapitalize="off"
        onChange={(event) => change(event.target.value)}
        onKeyDown={handleKey}
      />
      <footer>
        <Button size="sm" variant="ghost" disabled={isSubmitting} onClick={cancel}>
          {t('chat.cancelEdit')}
        </Button>
        <Button
          type="submit"
          size="sm"
          variant="primary"
          busy={isSubmitting}
          disabled={!hasText(text) && !hasFiles}
        >
          {t(isSubmitting ? 'chat.retryingEdit' : 'chat.retryEdit')}
        </Button>
      </footer>
    </form>
  );
}
