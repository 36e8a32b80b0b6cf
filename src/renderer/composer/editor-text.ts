import { isChipCharacter } from './references.ts';

/*
 * The composer's field is an editable element. What it holds is one text to everybody else: a file
 * that stands in the line is a single character of it, and so is a line break. Every offset counts
 * in that text.
 */

export function isComposerChip(node: Node): node is HTMLElement {
  return node instanceof HTMLElement && node.classList.contains('composer-chip');
}

const isLineBreak = (node: Node) => node instanceof HTMLBRElement;

/** How many characters of the text a part of the field stands for. */
export function nodeTextLength(node: Node): number {
  if (node instanceof Text) return node.length;
  if (isComposerChip(node) || isLineBreak(node)) return 1;
  const isParent = node instanceof Element || node instanceof DocumentFragment;
  return isParent ? [...node.childNodes].reduce((sum, child) => sum + nodeTextLength(child), 0) : 0;
}

/** The text of the field. Blocks within others, as pasted markup brings them, begin a line. */
export function readEditorText(editor: Element): string {
  let text = '';
  const read = (node: Node, isFirst: boolean) => {
    if (node instanceof Text) text += node.data;
    else if (isLineBreak(node)) text += '\n';
    else if (isComposerChip(node)) {
      const { token = '' } = node.dataset;
      if (isChipCharacter(token)) text += token;
    } else if (node instanceof Element) {
      const isBlock = node.matches('div, p');
      if (isBlock && !isFirst && text && !text.endsWith('\n')) text += '\n';
      for (const child of node.childNodes) read(child, (isBlock || isFirst) && text === '');
    }
  };
  for (const child of editor.childNodes) read(child, true);
  return text;
}

/** Where a place in the document lies in the text; 0 for one outside of the field. */
export function editorOffsetAt(editor: Element, node: Node, offset: number): number {
  if (!editor.contains(node)) return 0;
  const before = document.createRange();
  before.setStart(editor, 0);
  before.setEnd(node, offset);
  return nodeTextLength(before.cloneContents());
}

export interface EditorPosition {
  node: Node;
  offset: number;
}

/** The place in the document of an offset; the end of the field for what lies behind it. */
export function editorPositionAt(editor: Element, offset: number): EditorPosition {
  let rest = offset;
  const find = (parent: Node): EditorPosition | undefined => {
    for (const [index, node] of parent.childNodes.entries()) {
      if (node instanceof Text) {
        if (rest <= node.length) return { node, offset: rest };
        rest -= node.length;
      } else if (isComposerChip(node) || isLineBreak(node)) {
        if (rest <= 1) return { node: parent, offset: index + rest };
        rest -= 1;
      } else {
        const found = find(node);
        if (found) return found;
      }
    }
    return undefined;
  };
  return find(editor) ?? { node: editor, offset: editor.childNodes.length };
}
