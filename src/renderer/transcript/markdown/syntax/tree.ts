/** A part of a text as it is drawn: an element of HTML, or one of those that are ours. */
export interface MarkdownNode {
  /** The element's name; "fence", "math" and "plain" are ours. */
  tag: string;
  attributes: Readonly<Record<string, string | number | boolean>>;
  children: readonly MarkdownChild[];
  /** The node's place in the source. A node without one stands in that of its parent. */
  start?: number;
  end?: number;
}

export type MarkdownChild = MarkdownNode | string;

const hasSameValues = (left: MarkdownNode['attributes'], right: MarkdownNode['attributes']) => {
  const names = Object.keys(left);
  return (
    names.length === Object.keys(right).length && names.every((name) => left[name] === right[name])
  );
};

/** The children of `next`, each as the object that it was before if nothing in it has changed. */
export function keepChildren(
  previous: readonly MarkdownChild[],
  next: readonly MarkdownChild[],
): readonly MarkdownChild[] {
  const kept = next.map((child, index) => keepNode(previous[index], child));
  const isSame =
    kept.length === previous.length && kept.every((child, index) => child === previous[index]);
  return isSame ? previous : kept;
}

function keepNode(previous: MarkdownChild | undefined, next: MarkdownChild): MarkdownChild {
  if (typeof previous !== 'object' || typeof next === 'string') return next;
  if (previous.tag !== next.tag || previous.start !== next.start) return next;
  const children = keepChildren(previous.children, next.children);
  const isSame =
    children === previous.children &&
    previous.end === next.end &&
    hasSameValues(previous.attributes, next.attributes);
  return isSame ? previous : { ...next, children };
}

interface OpenNode {
  tag: string;
  children: MarkdownChild[];
  /** Came as HTML; it ends with the element around it, if not before. */
  isHtml: boolean;
}

/** Elements of HTML that would lie deeper go: the browser takes minutes to lay out thousands. */
const MAX_OPEN = 100;

/** Puts elements into one another as they begin and end. */
export class TreeBuilder {
  readonly children: MarkdownChild[] = [];
  readonly #open: OpenNode[] = [];

  add(child: MarkdownChild): void {
    const { children } = this.#open.at(-1) ?? this;
    const last = children.at(-1);
    if (typeof child === 'string' && typeof last === 'string') {
      children[children.length - 1] = last + child;
    } else children.push(child);
  }

  open(node: Omit<MarkdownNode, 'children'>, isHtml = false): void {
    if (isHtml && this.#open.length >= MAX_OPEN) return;
    const children: MarkdownChild[] = [];
    this.add({ ...node, children });
    this.#open.push({ tag: node.tag, children, isHtml });
  }

  /** Ends the innermost element that is no HTML, and with it all that was left open in it. */
  close(): void {
    while (this.#open.pop()?.isHtml);
  }

  /** Ends an element of HTML. One that was not begun here is left alone. */
  closeHtml(tag: string): void {
    const at = this.#open.findLastIndex((node) => !node.isHtml || node.tag === tag);
    if (this.#open[at]?.isHtml) this.#open.length = at;
  }

  /** Ends the elements of HTML that were begun last, up to one of these. */
  closeHtmlExcept(tags: ReadonlySet<string>): void {
    const at = this.#open.findLastIndex((node) => !node.isHtml || tags.has(node.tag));
    this.#open.length = at + 1;
  }

  get isOpen(): boolean {
    return this.#open.length > 0;
  }

  /** Whether these are the innermost elements that are open. */
  isIn(...tags: string[]): boolean {
    const inner = this.#open.slice(-tags.length);
    return inner.length === tags.length && inner.every(({ tag }, index) => tag === tags[index]);
  }
}
