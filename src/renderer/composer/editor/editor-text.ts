import { isChipCharacter } from '#renderer/store';

/*
 * The composer's field is an editable element. What it holds is one text to everybody else: a file
 * that stands in the line is a single character of it, and so is a line break. Every offset counts
 * in that text.
 */

export function isComposerChip(node: Node): node is HTMLElement {
  return node instanceof HTMLElement && node.classList.contains('composer-chip');
}

const isLineBreak = (node: Node) => node instanceof HTMLBRElement;
const isBlock = (node: Node) => node instanceof Element && node.matches('div, p');

/** How many characters of the text a part of the field stands for. */
export function nodeTextLength(node: Node): number {
  if (node instanceof Text) return node.length;
  if (isComposerChip(node) || isLineBreak(node)) return 1;
  let length = 0;
  for (const child of node.childNodes) length += nodeTextLength(child);
  return length;
}

/**
 * The whole text of a part of the field. Blocks, as some ways to insert lines make them, begin a
 * line.
 */
export function readAll(part: Node): string {
  let text = '';
  const read = (node: Node) => {
    if (node instanceof Text) text += node.data;
    else if (isLineBreak(node)) text += '\n';
    else if (isComposerChip(node)) {
      const { token = '' } = node.dataset;
      if (isChipCharacter(token)) text += token;
    } else {
      if (isBlock(node) && text && !text.endsWith('\n')) text += '\n';
      node.childNodes.forEach(read);
    }
  };
  part.childNodes.forEach(read);
  return text;
}

/** The text of the field. Its last line break is none: it only makes room for an empty line. */
export function readEditorText(editor: Element): string {
  return readAll(editor).replace(/\n$/, '');
}

/**
 * Whether an empty line at the end would be seen. The element with which the browser keeps an emptied
 * line open is no room: it goes with the next insertion.
 */
export function hasRoomAtEnd(editor: Element): boolean {
  const { lastChild } = editor;
  return !(lastChild && isLineBreak(lastChild)) && readAll(editor).endsWith('\n');
}

/** The offset of a place of the document within the text; 0 for one outside of the field. */
export function editorOffsetAt(editor: Element, node: Node, offset: number): number {
  if (!editor.contains(node)) return 0;
  let length = 0;
  if (node instanceof Text) length = offset;
  else {
    for (const child of [...node.childNodes].slice(0, offset)) length += nodeTextLength(child);
  }
  for (let inner = node; inner !== editor; inner = inner.parentNode as Node) {
    for (let before = inner.previousSibling; before; before = before.previousSibling) {
      length += nodeTextLength(before);
    }
  }
  return length;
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
