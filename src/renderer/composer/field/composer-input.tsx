import './composer-input.css';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { focusComposer } from '#renderer/commands';
import { ContextMenu, joinClassNames } from '#renderer/kit';
import { takeUpDraft, useAppStore } from '#renderer/store';
import { pasteIntoDraft } from '../attachments/attach.ts';
import { AutocompleteList, optionId } from '../completion/autocomplete-list.tsx';
import {
  acceptWhenListed,
  useComposerAutocomplete,
} from '../completion/use-composer-autocomplete.ts';
import { DraftEditor } from '../editor/draft-editor.ts';
import { expandTextReference, removeChipByToken } from '../editor/file-actions.ts';
import { useComposerContextMenu } from './context-menu.tsx';

export interface ComposerInputProps {
  draftKey: string;
  /** The accessible name. */
  label: string;
  placeholderText: string;
  /** True while nothing can be written. */
  inputBlocked: boolean;
  /** The running turn can take the prompt as steering. */
  runActive: boolean;
  onSubmit(options?: { steer: boolean }): void;
  /** Lists are placed by this element. */
  shellRef: RefObject<HTMLElement | null>;
  /** A button at the end of the line. */
  inputAction?: ReactNode;
}

/** The field in which prompts are written. What stands in it is the draft of its key. */
export function ComposerInput(props: ComposerInputProps) {
  const {
    draftKey,
    label,
    placeholderText,
    inputBlocked,
    runActive,
    onSubmit,
    shellRef,
    inputAction,
  } = props;
  const inputRef = useRef<HTMLDivElement>(null);
  const [isFocused, setFocused] = useState(false);
  const enterToSend = useAppStore((state) => state.settings?.enterToSend !== false);
  const { autocomplete, isLoading } = useComposerAutocomplete(draftKey, isFocused && !inputBlocked);
  const { contextMenu, closeContextMenu, onContextMenu } = useComposerContextMenu(
    inputRef,
    inputBlocked,
  );
  const listId = useId();

  useLayoutEffect(() => {
    const element = inputRef.current;
    if (!element) return;
    const editor = new DraftEditor(element, draftKey, {
      remove: (token) => removeChipByToken(draftKey, token),
      expand: (token) => void expandTextReference(draftKey, token),
    });
    return () => editor.dispose();
  }, [draftKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each draft begins with the keyboard
  useEffect(() => focusComposer({ atOnce: true }), [draftKey]);

  /** Moves through the list of completions, or takes one. False for a key that is not the list's. */
  const handleListKey = ({ key, shiftKey }: KeyboardEvent): boolean => {
    const { items = [], highlight = 0 } = autocomplete?.current() ?? {};
    if (!autocomplete || items.length === 0) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const item = items[highlight];
    if (step) autocomplete.setHighlight((highlight + step + items.length) % items.length);
    else if ((key === 'Enter' || key === 'Tab') && !shiftKey && item) autocomplete.accept(item);
    else return false;
    return true;
  };

  const handleKey = (event: KeyboardEvent) => {
    // A window that has just come up may have told of no focus.
    setFocused(true);
    const { key, altKey, shiftKey, ctrlKey, metaKey } = event;
    // The input method has the key.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const isModified = ctrlKey || metaKey;
    if (key === 'Enter' && altKey && !shiftKey && !isModified) {
      event.preventDefault();
      autocomplete?.close();
      onSubmit({ steer: runActive });
      return;
    }
    if (handleListKey(event)) event.preventDefault();
    else if (key === 'Tab' && !shiftKey && isLoading) {
      event.preventDefault();
      acceptWhenListed(draftKey, () => {});
    } else if (key === 'Enter' && !shiftKey && (enterToSend || isModified)) {
      event.preventDefault();
      // A key that is held down sends once.
      if (event.repeat) return;
      if (isLoading) acceptWhenListed(draftKey, onSubmit);
      else onSubmit();
    }
  };

  return (
    <div className="composer-input-row">
      <div className="composer-input-stage">
        {/* biome-ignore lint/a11y/useSemanticElements: no other element holds files in its text */}
        <div
          key={draftKey}
          ref={inputRef}
          className={joinClassNames('composer-input', inputBlocked && 'is-blocked')}
          role="textbox"
          tabIndex={0}
          contentEditable={inputBlocked ? false : 'plaintext-only'}
          suppressContentEditableWarning
          aria-multiline="true"
          aria-label={label}
          aria-placeholder={placeholderText}
          aria-readonly={inputBlocked}
          aria-autocomplete="list"
          aria-controls={autocomplete && listId}
          aria-activedescendant={autocomplete && optionId(listId, autocomplete.highlight)}
          spellCheck={false}
          autoCorrect="off"
          autoCapitalize="off"
          translate="no"
          onKeyDown={handleKey}
          onClick={() => takeUpDraft(draftKey)}
          onPaste={(event) => !inputBlocked && pasteIntoDraft(draftKey, event.nativeEvent)}
          onContextMenu={onContextMenu}
          onFocus={() => setFocused(true)}
          onBlur={() => setFocused(false)}
        />
        <div className="composer-placeholder" aria-hidden="true" data-text={placeholderText} />
      </div>
      {inputAction}
      {autocomplete && (
        <AutocompleteList anchorRef={shellRef} autocomplete={autocomplete} id={listId} />
      )}
      <ContextMenu state={contextMenu} onClose={closeContextMenu} />
    </div>
  );
}
