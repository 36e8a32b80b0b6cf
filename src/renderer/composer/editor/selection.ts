/*
 * Translates between the browser's selection and a span of offsets in the field's text, leaning on
 * the two offset functions for each end.
 */
import type { TextSpan } from '#renderer/store';
import { editorOffsetAt, editorPositionAt } from './editor-text.ts';

/** The selection within the text; nothing when it is elsewhere. */
export function readEditorSelection(editor: Element): TextSpan | undefined {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  // A selection that reaches beyond the field has its common ancestor outside, so it counts as
  // none.
  if (!range || !editor.contains(range.commonAncestorContainer)) return undefined;
  const start = editorOffsetAt(editor, range.startContainer, range.startOffset);
  if (range.collapsed) return { start, end: start };
  return { start, end: editorOffsetAt(editor, range.endContainer, range.endOffset) };
}

export function selectInEditor(editor: Element, { start, end }: TextSpan): void {
  const range = document.createRange();
  // A negative offset would make setStart throw; one past the text already lands at the field's
  // end.
  const from = editorPositionAt(editor, Math.max(0, start));
  range.setStart(from.node, from.offset);
  // Without this step the range stays collapsed at the start, since setStart drags the end of a
  // fresh range along.
  if (end > start) {
    const to = editorPositionAt(editor, end);
    range.setEnd(to.node, to.offset);
  }
  const selection = document.getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}
