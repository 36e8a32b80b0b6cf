import { findTextHits } from './find-text-hits.ts';

/** Buttons whose text is part of what was written. */
const TEXT_BUTTONS = '.chat-text-link, .chat-file-chip, .chat-code-link';
/** Elements whose text is not part of the message. */
const NO_TEXT = `button:not(${TEXT_BUTTONS}), textarea, [aria-hidden='true']`;

interface TextPart {
  node: Text;
  start: number;
  end: number;
}

/** The text of an element as one string, with where each piece of it stands. */
export function textNodesOf(element: Element): { nodes: TextPart[]; text: string } {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: TextPart[] = [];
  let text = '';
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (node.parentElement?.closest(NO_TEXT)) continue;
    const start = text.length;
    text += node.data;
    nodes.push({ node, start, end: text.length });
  }
  return { nodes, text };
}

/** The places within an element that match the query. */
export function textHitRanges(element: Element, query: string): Range[] {
  const { nodes, text } = textNodesOf(element);
  return findTextHits(text, query).flatMap(([start, end]) => {
    const first = nodes.find((part) => part.end > start);
    const last = nodes.find((part) => part.start < end && part.end >= end);
    if (!first || !last) return [];
    const range = document.createRange();
    range.setStart(first.node, start - first.start);
    range.setEnd(last.node, end - last.start);
    return [range];
  });
}

/** The smallest element that was drawn from a part of the source. */
function blockOf(message: Element, [start, end]: [number, number]): HTMLElement | undefined {
  const blocks = message.querySelectorAll<HTMLElement>('[data-source-start][data-source-end]');
  let smallest: HTMLElement | undefined;
  let size = Number.POSITIVE_INFINITY;
  for (const block of blocks) {
    const from = Number(block.dataset.sourceStart);
    const to = Number(block.dataset.sourceEnd);
    if (from > start || to < end || to - from >= size) continue;
    smallest = block;
    size = to - from;
  }
  return smallest;
}

export interface LocatedQuery {
  ranges: Range[];
  /** Marked as a whole where its text can't be, as in a diagram. */
  sourceElement?: HTMLElement;
}

/** Finds in a drawn message what a search has found in its source. */
export function locateQueryInMessage(
  message: Element,
  query: string,
  source: string,
): LocatedQuery {
  const [hit] = findTextHits(source, query);
  const block = hit && blockOf(message, hit);
  const ranges = textHitRanges(block ?? message, query);
  return ranges.length === 0 && block ? { ranges, sourceElement: block } : { ranges };
}
