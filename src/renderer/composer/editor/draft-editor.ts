import {
  addFileToken,
  changeDraft,
  type DraftField,
  filesIn,
  getDraft,
  releaseHomeDraftClaim,
  selectionAfter,
  setDraftText,
  showInField,
  type TextSpan,
  useAppStore,
  withFileMentions,
  withoutFileTokens,
} from '#renderer/store';
import { isAbsolutePath, normalizeSlashPrefix } from '#shared/composer';
import { projectOfPrompt } from '../references.ts';
import { type ChipActions, createFileChip, listenToChips, refreshChip } from './chips.ts';
import {
  editorOffsetAt,
  hasRoomAtEnd,
  isComposerChip,
  readAll,
  readEditorText,
} from './editor-text.ts';
import { readEditorSelection, selectInEditor } from './selection.ts';

/**
 * The text last cut or copied here, and its project. Its mentions become chips again when it is
 * pasted.
 */
let copied: { mentions: string; text: string; projectPath?: string | undefined } = {
  mentions: '',
  text: '',
};

const normalizeNewlines = (text: string) => text.replace(/\r\n?/g, '\n');

/** Whether a text of the clipboard was cut or copied here last. */
export function isOwnText(plain: string): boolean {
  return normalizeNewlines(plain) === copied.mentions;
}

/** A text from elsewhere, as it goes into a draft. */
export function foreignText(text: string): string {
  return withoutFileTokens(normalizeNewlines(text));
}

/** Another project may have other files in the same places, so these get their whole paths. */
function withWholePaths(text: string, projectPath: string): string {
  let changed = text;
  for (const { token = '', path, isSaving, ...file } of filesIn(text)) {
    if (isSaving || isAbsolutePath(path)) continue;
    changed = changed.replaceAll(token, addFileToken({ ...file, path: `${projectPath}/${path}` }));
  }
  return changed;
}

/** The text to paste. A text that was copied here keeps its files. */
export function pastedText(plain: string): string {
  if (!isOwnText(plain)) return foreignText(plain);
  const { text, projectPath } = copied;
  const isAtHome = !projectPath || projectPath === projectOfPrompt(useAppStore.getState());
  return isAtHome ? text : withWholePaths(text, projectPath);
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

/**
 * Whether what an input method is putting together stands there as it will stay. Korean does, letter by
 * letter; others write down sounds first.
 */
const isAsMeant = (composed: string | null) => /^\p{Script=Hangul}*$/u.test(composed ?? '');

/** Text for the browser's own commands. */
function markupOf(text: string): string {
  const known = new Set(filesIn(text).map(({ token }) => token));
  return text.replace(/[&<>\uE000-\uF8FF]/g, (character) =>
    known.has(character) ? createFileChip(character).outerHTML : (ESCAPES[character] ?? character),
  );
}

/**
 * One editable element that shows a draft, from when it comes on screen until `dispose`. The browser
 * edits it, and whatever else changes it goes through the browser's commands, so that there is one
 * history of all that can be undone. The draft follows every change.
 */
export class DraftEditor implements DraftField {
  readonly #element: HTMLElement;
  readonly #key: string;
  readonly #end = new AbortController();
  #selection: TextSpan;
  /** True when the field was empty before the current input. */
  #wasEmpty: boolean;
  /** An input method is at work: for all others the caret stands where it began. */
  #isComposing = false;
  /** The part of the text that is being dragged. */
  #dragged: TextSpan | undefined;

  constructor(element: HTMLElement, key: string, chips: ChipActions) {
    this.#element = element;
    this.#key = key;
    releaseHomeDraftClaim(key);
    const { text, caret: lastCaret = text.length } = getDraft(key);
    this.#show(text);
    const caret = Math.min(lastCaret, text.length);
    this.#selection = { start: caret, end: caret };
    this.#wasEmpty = text === '';
    element.toggleAttribute('data-empty', text === '');
    this.#fit();
    const leave = showInField(key, this);

    const { signal } = this.#end;
    signal.addEventListener('abort', leave);
    const listen = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      listener: (event: HTMLElementEventMap[Type]) => void,
    ) => element.addEventListener(type, listener, { signal });
    listen('beforeinput', (event) => this.#beforeInput(event as InputEvent));
    listen('input', (event) => {
      this.#read(!this.#isComposing || isAsMeant((event as InputEvent).data));
    });
    listen('compositionstart', () => {
      this.#isComposing = true;
    });
    listen('compositionend', () => {
      this.#isComposing = false;
      this.#read();
    });
    listen('copy', (event) => this.#copy(event));
    listen('cut', (event) => {
      if (this.#copy(event) && element.isContentEditable) this.replace(this.#selection, '');
    });
    listen('dragstart', ({ dataTransfer }) => {
      if (this.#carry(dataTransfer)) this.#dragged = this.#selection;
    });
    listen('drop', (event) => this.#drop(event));
    listen('dragend', () => {
      this.#dragged = undefined;
    });
    // The browser begins at the start whenever a field gets the keyboard; a press comes after it.
    listen('focus', () => selectInEditor(element, this.#selection));
    listenToChips(element, chips, signal);
    document.addEventListener('selectionchange', () => this.#followSelection(), { signal });
  }

  /** Read anew: the browser tells of a moved caret only after the next key may have come. */
  get selection(): TextSpan {
    this.#followSelection();
    return this.#selection;
  }

  /** See `replaceInDraft`. */
  replace(span: TextSpan, text: string): void {
    const element = this.#element;
    const { start, end } = span;
    this.#followSelection();
    const selected = selectionAfter(this.#selection, span, text);
    if (element.closest('[inert]')) {
      // The browser edits nothing that lies under another page or a dialog.
      const { text: hidden } = getDraft(this.#key);
      this.#show(hidden.slice(0, start) + text + hidden.slice(end));
      this.#selection = selected;
      selectInEditor(element, selected);
      this.#read();
      return;
    }
    const focused = document.activeElement;
    const { text: before } = getDraft(this.#key);
    const needsRoom = end >= before.length && !hasRoomAtEnd(element);
    const lastLeft = text ? text.at(-1) : end > start && before[start - 1];
    const filler = needsRoom && lastLeft === '\n' ? '\n' : '';
    // With a file at the end, the browser would lose the line breaks before it: they are put anew.
    const hasFileAtEnd = end >= before.length && filesIn(before.slice(start, end)).length > 0;
    const [breaks = ''] =
      (text && hasFileAtEnd && /(?<!\n)\n+$/.exec(before.slice(0, start))) || [];
    const mode = element.contentEditable;
    // If this brings the keyboard here, the field selects what it knows to be selected.
    this.#selection = { start: start - breaks.length, end };
    selectInEditor(element, this.#selection);
    // A field in plain text mode takes no chips, so it leaves that mode for the insertion.
    element.contentEditable = 'true';
    if (text || filler) document.execCommand('insertHTML', false, markupOf(breaks + text + filler));
    else if (end > start) document.execCommand('delete');
    element.contentEditable = mode;
    this.#read();
    selectInEditor(element, selected);
    this.#followSelection();
    if (focused !== element && focused instanceof HTMLElement) focused.focus();
  }

  refresh(token: string): void {
    refreshChip(this.#element, token);
  }

  dispose(): void {
    this.#end.abort();
  }

  #show(text: string): void {
    // A line break at the end needs another one behind it to be seen.
    this.#element.innerHTML = markupOf(text.endsWith('\n') ? `${text}\n` : text);
  }

  /** Makes one text of the blocks that the browser makes when an input method writes several lines. */
  #flatten(): void {
    const selection = document.getSelection();
    const before = document.createRange();
    before.selectNodeContents(this.#element);
    if (selection?.focusNode) before.setEnd(selection.focusNode, selection.focusOffset);
    const caret = readAll(before.cloneContents()).length;
    this.#show(readEditorText(this.#element));
    selectInEditor(this.#element, { start: caret, end: caret });
  }

  /** Once it is full it no longer grows, and a letter need move nothing around it. */
  #fit(): void {
    const { scrollHeight, clientHeight } = this.#element;
    this.#element.toggleAttribute('data-full', scrollHeight > clientHeight);
  }

  #beforeInput(event: InputEvent): void {
    const { inputType, data } = event;
    if (inputType === 'insertParagraph' || inputType === 'insertLineBreak') {
      event.preventDefault();
      this.replace(this.selection, '\n');
    } else if (inputType === 'insertText' && data?.includes('\n')) {
      // Some programs type several lines at once. The browser would take minutes for many of them.
      event.preventDefault();
      this.replace(this.selection, foreignText(data));
    } else if (/^(?:delete(?:Content|Word)|insertText$)/.test(inputType)) {
      this.#replaceFileAtEnd(event);
    }
  }

  /**
   * The browser keeps no room for the line that a file leaves empty when it is deleted or written
   * over; `replace` does.
   */
  #replaceFileAtEnd(event: InputEvent): void {
    const { inputType, data } = event;
    let { start, end } = this.selection;
    if (start === end) {
      if (inputType === 'insertText') return;
      if (inputType.endsWith('Backward')) start = Math.max(0, start - 1);
      else end += 1;
    }
    const { text } = getDraft(this.#key);
    if (end < text.length || filesIn(text.slice(start, end)).length === 0) return;
    event.preventDefault();
    this.replace({ start, end }, data ?? '');
  }

  #offsetUnder({ target, clientX, clientY }: MouseEvent): number {
    if (target instanceof HTMLElement && isComposerChip(target)) {
      const { left, width } = target.getBoundingClientRect();
      return editorOffsetAt(this.#element, target, 0) + (clientX > left + width / 2 ? 1 : 0);
    }
    const place = document.caretPositionFromPoint(clientX, clientY);
    return place ? editorOffsetAt(this.#element, place.offsetNode, place.offset) : 0;
  }

  /** The browser itself would lose what is dropped on a file, and make text of files. */
  #drop(event: DragEvent): void {
    const { dataTransfer, ctrlKey, altKey } = event;
    const element = this.#element;
    const dropped = dataTransfer?.types.includes('Files')
      ? ''
      : dataTransfer?.getData('text/plain');
    if (!dropped || !element.isContentEditable) return;
    event.preventDefault();
    const text = pastedText(dropped);
    let at = this.#offsetUnder(event);
    const moved = ctrlKey || altKey ? undefined : this.#dragged;
    if (moved) {
      if (at >= moved.start && at <= moved.end) return;
      this.replace(moved, '');
      if (at > moved.end) at -= moved.end - moved.start;
    }
    element.focus();
    selectInEditor(element, { start: at, end: at });
    this.#followSelection();
    this.replace({ start: at, end: at }, text);
  }

  #read(knowsCaret = !this.#isComposing): void {
    if (this.#element.querySelector('div, p')) this.#flatten();
    const text = readEditorText(this.#element);
    this.#element.toggleAttribute('data-empty', text === '');
    this.#fit();
    setDraftText(this.#key, text, knowsCaret ? this.#readSelection(text) : undefined);
    if (this.#isComposing) return;
    const isMeantAsSlash = this.#wasEmpty && normalizeSlashPrefix(text) !== text;
    this.#wasEmpty = text === '';
    if (isMeantAsSlash) this.replace({ start: 0, end: 1 }, '/');
  }

  /** Notes what is selected, and answers its end. */
  #readSelection(text: string): number {
    const { start, end } = readEditorSelection(this.#element) ?? this.#selection;
    this.#selection = { start: Math.min(start, text.length), end: Math.min(end, text.length) };
    return this.#selection.end;
  }

  #followSelection(): void {
    if (this.#isComposing) return;
    const { text, caret } = getDraft(this.#key);
    const end = this.#readSelection(text);
    if (end !== caret) changeDraft(this.#key, { caret: end });
  }

  /** Hands what is selected to the clipboard, files as mentions. False when nothing is. */
  #copy(event: ClipboardEvent): boolean {
    this.#followSelection();
    const isCopied = this.#carry(event.clipboardData);
    if (isCopied) event.preventDefault();
    return isCopied;
  }

  #carry(transfer: DataTransfer | null): boolean {
    const { start, end } = this.#selection;
    if (start === end || !transfer) return false;
    const text = getDraft(this.#key).text.slice(start, end);
    const projectPath = projectOfPrompt(useAppStore.getState());
    copied = { text, mentions: withFileMentions(text), projectPath };
    transfer.setData('text/plain', copied.mentions);
    return true;
  }
}
