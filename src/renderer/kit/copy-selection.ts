/*
 * What is selected in texts is copied as others can use it: formulas as their source, between dollar
 * signs, as their letters alone say little; lists with the numbers and dashes that styles draw; and
 * nothing with the colours of this window. The marks of formulas are those of KaTeX.
 */
const PROSE = '.prose-chat';
const FORMULA = '.katex';
const LARGE_FORMULA = '.katex-display';
const SOURCE = 'annotation[encoding="application/x-tex"]';

const LONGEST_RUN = /\$+/g;
/** What belongs to an item stands below its first word. */
const INDENT = '   ';

/** The source of a formula in dollar signs, in more of them than it has in a row itself. */
export function wrapTexSource(tex: string, isLarge: boolean): string {
  const runs = (tex.match(LONGEST_RUN) ?? []).map((run) => run.length);
  const marks = '$'.repeat(Math.max(isLarge ? 2 : 1, Math.max(0, ...runs) + 1));
  if (isLarge) return `${marks}\n${tex}\n${marks}`;
  const isPadded = /^[ \r\n].*[^ \r\n].*[ \r\n]$|^\$|\$$/s.test(tex);
  const inline = isPadded ? `${marks} ${tex} ${marks}` : marks + tex + marks;
  // In a formula of several lines, two dollar signs would begin a displayed one.
  return marks.length > 1 && /[\r\n]/.test(tex) ? `<span>${inline}</span>` : inline;
}

const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);

/** The range, widened to the whole of every formula that it cuts through. */
function withWholeFormulas(range: Range): Range {
  const formulaAt = (node: Node) =>
    elementOf(node)?.closest(LARGE_FORMULA) ?? elementOf(node)?.closest(FORMULA);
  const whole = range.cloneRange();
  const first = formulaAt(range.startContainer);
  const last = formulaAt(range.endContainer);
  if (first) whole.setStartBefore(first);
  if (last) whole.setEndAfter(last);
  return whole;
}

/** Puts elements with their source in the place of formulas. Answers these, in their order. */
function replaceFormulas(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll(FORMULA)].flatMap((formula) => {
    const tex = formula.querySelector(SOURCE)?.textContent ?? '';
    if (!tex.trim()) {
      formula.querySelector('.katex-mathml')?.remove();
      return [];
    }
    const large = formula.closest(LARGE_FORMULA);
    const source = document.createElement(large ? 'p' : 'span');
    source.style.whiteSpace = 'pre';
    source.textContent = wrapTexSource(tex, large !== null);
    (large ?? formula).replaceWith(source);
    return [source];
  });
}

/**
 * Escapes dollar signs and backslashes that would begin or end a formula in the words around it.
 */
function escapeWords(text: string, isLast: boolean): string {
  const escaped = text.replace(/\\*\$/g, (sign) => sign.replace(/[\\$]/g, '\\$&'));
  return isLast ? escaped : escaped.replace(/\\+$/, '$&$&');
}

/** The text of elements as the browser copies it, formulas excepted. */
function serialize(container: HTMLElement, host: Element, formulas: HTMLElement[]): string {
  const selection = document.getSelection();
  if (!selection) return '';
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const mark = `copy-tex:${crypto.randomUUID()}:`;
  const sources = formulas.map((formula) => formula.textContent ?? '');
  for (const [index, formula] of formulas.entries()) formula.textContent = mark + index + mark;
  // The text is laid out unseen, with the styles of its place.
  Object.assign(container.style, { position: 'fixed', left: '-99999px', top: '0' });
  host.append(container);
  try {
    selection.selectAllChildren(container);
    const pieces = selection.toString().split(new RegExp(`${mark}(\\d+)${mark}`));
    if (pieces.length === 1) return pieces[0] ?? '';
    return pieces.reduce((text, piece, index) => {
      if (index % 2 === 0) return text + escapeWords(piece, index === pieces.length - 1);
      const source = sources[Number(piece)] ?? '';
      const touches = index > 1 && pieces[index - 1] === '' && text.endsWith('$');
      return `${text}${touches && source.startsWith('$') ? ' ' : ''}${source}`;
    }, '');
  } finally {
    container.remove();
    if (anchorNode && focusNode) {
      selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
    } else selection.removeAllRanges();
  }
}

/** The items of lists in a copy of the range, with those that they were copied from. */
function copiedItems(container: HTMLElement, range: Range) {
  const place = elementOf(range.commonAncestorContainer);
  const originals = [...(place?.querySelectorAll('li') ?? [])].filter((item) =>
    range.intersectsNode(item),
  );
  return [...container.querySelectorAll('li')].flatMap((item, index) => {
    const original = originals[index];
    return original ? { item, original } : [];
  });
}

function numberOf(item: HTMLLIElement): number | undefined {
  const list = item.parentElement;
  if (!(list instanceof HTMLOListElement)) return undefined;
  return list.start + [...list.children].indexOf(item);
}

/** The number of an item, or its dash, and its box. */
function signOf(item: HTMLLIElement): string {
  const number = numberOf(item);
  const sign = number === undefined ? '-' : `${number}.`;
  const box = item.querySelector<HTMLInputElement>(':scope > p > input:first-child');
  return `${sign} ${box ? `[${box.checked ? 'x' : ' '}] ` : ''}`;
}

/** Writes the signs of lists before their items: they come from styles, which no text takes along. */
function writeSigns(container: HTMLElement, range: Range): void {
  for (const paragraph of container.querySelectorAll('li > p')) {
    const line = document.createElement('div');
    line.append(...paragraph.childNodes);
    paragraph.replaceWith(line);
  }
  for (const { item, original } of copiedItems(container, range)) {
    let indent = '';
    for (let outer = item.parentElement; outer; outer = outer.parentElement) {
      if (outer.tagName === 'LI') indent += INDENT;
    }
    const lines = item.querySelectorAll(':scope > div:not([class])');
    for (const [place, line] of (lines.length > 0 ? [...lines] : [item]).entries()) {
      const start = document.createElement('span');
      start.style.whiteSpace = 'pre';
      start.textContent = indent + (place === 0 ? signOf(original) : INDENT);
      line.prepend(start);
    }
  }
  for (const list of container.querySelectorAll(':not(li) > :is(ol, ul):not(:last-child)')) {
    list.after(document.createElement('br'));
  }
}

/**
 * The selected text with the source of its formulas and the signs of its lists; nothing when there are
 * none in it.
 */
export function selectionWithTexSource(selection: Selection | null): string | null {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return null;
  const range = withWholeFormulas(selection.getRangeAt(0));
  const host = elementOf(selection.getRangeAt(0).commonAncestorContainer);
  if (!host || !(host.closest(FORMULA) ?? host.querySelector(`${FORMULA}, li`))) return null;
  const container = document.createElement('div');
  container.append(range.cloneContents());
  if (!container.querySelector(`${FORMULA}, li`)) return null;
  writeSigns(container, range);
  // Within a formula, the source would be hidden as its letters are.
  const place = host.closest(LARGE_FORMULA)?.parentElement ?? host.closest(FORMULA)?.parentElement;
  return serialize(container, place ?? host, replaceFormulas(container)) || null;
}

/** What only this page can use. */
const TOOLS = 'svg, input, .code-block-head, [aria-hidden], [role="group"]';
/** Elements whose parts are no list and no table by themselves. */
const PARTED = 'ol, ul, table, thead, tbody, tr';
const TOLD_ATTRIBUTES = ['href', 'start', 'colspan', 'rowspan'];

/** The selection for programs that know lists, tables and links, without the colours of this one. */
function selectionAsHtml(selection: Selection): string {
  const range = withWholeFormulas(selection.getRangeAt(0));
  const container = document.createElement('div');
  container.append(range.cloneContents());
  replaceFormulas(container);
  for (const tool of container.querySelectorAll(TOOLS)) tool.remove();
  for (const line of container.querySelectorAll('.highlighted-line')) line.append('\n');
  for (const element of container.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) {
      if (!TOLD_ATTRIBUTES.includes(name)) element.removeAttribute(name);
    }
    if (element.matches('button, span')) element.replaceWith(...element.childNodes);
  }
  const place = elementOf(range.commonAncestorContainer);
  const whole = place?.closest(place.matches(PARTED) ? 'ol, ul, table' : 'pre');
  if (whole) {
    const part = document.createElement(whole.tagName);
    part.append(...container.childNodes);
    container.append(part);
  }
  for (const { item, original } of copiedItems(container, range)) {
    const number = numberOf(original);
    const isFirst = item.previousElementSibling === null;
    if (isFirst && number !== undefined) item.parentElement?.setAttribute('start', `${number}`);
  }
  return container.innerHTML;
}

function copy(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || !event.clipboardData) return;
  const place = elementOf(selection.getRangeAt(0).commonAncestorContainer);
  if (!(place?.closest(PROSE) ?? place?.querySelector(PROSE))) return;
  const text = selectionWithTexSource(selection) ?? selection.toString();
  event.clipboardData.setData('text/plain', text);
  event.clipboardData.setData('text/html', selectionAsHtml(selection));
  event.preventDefault();
}

/**
 * Copies what is selected in texts with the source of formulas and the signs of lists. Asking for it
 * again changes nothing.
 */
export const installTexCopy = (): void => document.addEventListener('copy', copy);
