import { editorOffsetAt, editorPositionAt } from './editor-text.ts';

/** A part of the field's text. Both are the same where the caret stands alone. */
export interface TextSpan {
  start: number;
  end: number;
}

/** The selection within the text; nothing when it is elsewhere. */
export function readEditorSelection(editor: Element): TextSpan | undefined {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!range || !editor.contains(range.commonAncestorContainer)) return undefined;
  const start = editorOffsetAt(editor, range.startContainer, range.startOffset);
  if (range.collapsed) return { start, end: start };
  return { start, end: editorOffsetAt(editor, range.endContainer, range.endOffset) };
}

export function selectInEditor(editor: Element, { start, end }: TextSpan): void {
  const range = document.createRange();
  const from = editorPositionAt(editor, Math.max(0, start));
  range.setStart(from.node, from.offset);
  if (end > start) {
    const to = editorPositionAt(editor, end);
    range.setEnd(to.node, to.offset);
  }
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** The selection after `text` has replaced `span`. A caret elsewhere moves along with its words. */
export function selectionAfter(selected: TextSpan, span: TextSpan, text: string): TextSpan {
  const { start, end } = span;
  const placeOf = (at: number) => {
    if (at >= end) return at + text.length - (end - start);
    return at > start ? start + text.length : at;
  };
  const isReplaced =
    (selected.start < end && selected.end > start) ||
    (selected.start === start && selected.end === end);
  const last = placeOf(selected.end);
  return { start: isReplaced ? last : placeOf(selected.start), end: last };
}
