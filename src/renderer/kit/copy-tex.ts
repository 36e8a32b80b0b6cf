/*
 * Formulas are drawn from dozens of elements, and their letters alone say little. A copied one
 * therefore becomes its source, between dollar signs. These are the marks of KaTeX.
 */
const FORMULA = '.katex';
const LARGE_FORMULA = '.katex-display';
const SOURCE = 'annotation[encoding="application/x-tex"]';

const DOLLAR_RUN = /\$+/g;

/** The source of a formula in dollar signs, in more of them than it has in a row itself. */
export function wrapTexSource(tex: string, isLarge: boolean): string {
  const runs = (tex.match(DOLLAR_RUN) ?? []).map((run) => run.length);
  const marks = '$'.repeat(Math.max(isLarge ? 2 : 1, Math.max(0, ...runs) + 1));
  if (isLarge) return `${marks}\n${tex}\n${marks}`;
  const isPadded = /^[ \r\n](?=.*[^ \r\n]).*[ \r\n]$|^\$|\$$/s.test(tex);
  const inline = isPadded ? `${marks} ${tex} ${marks}` : marks + tex + marks;
  // In a formula of several lines, two dollar signs would begin a displayed one.
  return marks.length > 1 && /[\r\n]/.test(tex) ? `<span>${inline}</span>` : inline;
}

const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);

/** The range, widened to the whole of every formula that it cuts through. */
function expandRangeToFormulas(range: Range): Range {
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
function replaceFormulasWithTex(container: HTMLElement): HTMLElement[] {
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
  const escaped = text.replace(/(?<!\\)\\*\$/g, (sign) => sign.replace(/[\\$]/g, '\\$&'));
  return isLast ? escaped : escaped.replace(/(?<!\\)\\+$/, '$&$&');
}

/** The text of elements as the browser copies it, formulas excepted. */
function serializeSelectionWithTex(
  container: HTMLElement,
  host: Element,
  formulas: HTMLElement[],
): string {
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

/** The selected text with the source of its formulas; nothing when there are none in it. */
export function selectionWithTexSource(selection: Selection | null): string | null {
  if (!selection || selection.rangeCount === 0 || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0);
  const host = elementOf(range.commonAncestorContainer);
  if (!host || !(host.closest(FORMULA) ?? host.querySelector(FORMULA))) return null;
  const container = document.createElement('div');
  container.append(expandRangeToFormulas(range).cloneContents());
  if (!container.querySelector(FORMULA)) return null;
  // Within a formula, the source would be hidden as its letters are.
  const place = host.closest(LARGE_FORMULA)?.parentElement ?? host.closest(FORMULA)?.parentElement;
  return (
    serializeSelectionWithTex(container, place ?? host, replaceFormulasWithTex(container)) || null
  );
}

/** Lets the browser's own way to copy take the source of formulas along. */
export function installTexCopy(): void {
  document.addEventListener('copy', (event) => {
    const text = selectionWithTexSource(document.getSelection());
    if (text === null || !event.clipboardData) return;
    event.clipboardData.setData('text/plain', text);
    event.preventDefault();
  });
}
