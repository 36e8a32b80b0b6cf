import { editorOffsetAt, editorPositionAt, nodeTextLength, readEditorText } from './editor-text.ts';

/** The part of the document that is selected, when all of it lies in the field. */
function selectedRange(editor: Element): Range | undefined {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && editor.contains(range.commonAncestorContainer) ? range : undefined;
}

function select(range: Range): void {
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** What is selected of the text; its end when the selection is elsewhere. */
export function readEditorSelection(editor: Element): { start: number; end: number } {
  const range = selectedRange(editor);
  if (!range) {
    const end = readEditorText(editor).length;
    return { start: end, end };
  }
  return {
    start: editorOffsetAt(editor, range.startContainer, range.startOffset),
    end: editorOffsetAt(editor, range.endContainer, range.endOffset),
  };
}

export function setCaretOffset(editor: Element, offset: number): void {
  const { node, offset: place } = editorPositionAt(editor, Math.max(0, offset));
  const range = document.createRange();
  range.setStart(node, place);
  select(range);
}

/** For what takes the focus for a while, such as a menu. */
export function saveSelection(editor: Element): Range | null {
  return selectedRange(editor)?.cloneRange() ?? null;
}

/** Selects what was selected; where that is gone, the caret goes to the end. */
export function restoreSelection(editor: Element, range: Range | null): void {
  const isThere = range?.startContainer.isConnected && range.endContainer.isConnected;
  if (range && isThere && editor.contains(range.commonAncestorContainer)) select(range);
  else setCaretOffset(editor, nodeTextLength(editor));
}

export function normalizeNewlines(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

const asMarkup = (text: string) =>
  text.replace(/[&<>"]/g, (sign) => ESCAPES[sign] ?? sign).replaceAll('\n', '<br>');

/**
 * Puts text in the place of the selection, as typing does, so that it can be undone. Answers whether
 * the browser did it.
 */
export function insertComposerText(editor: Element, text: string): boolean {
  if (!/[\r\n]/.test(text)) return document.execCommand('insertText', false, text);
  const lines = normalizeNewlines(text);
  const { start } = readEditorSelection(editor);
  if (!document.execCommand('insertHTML', false, asMarkup(lines))) return false;
  setCaretOffset(editor, start + lines.length);
  return true;
}
