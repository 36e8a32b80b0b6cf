import { record, recordsOf, trimmed } from '#shared/values';

/** The accessibility tree of one frame, as the browser gives it. */
export interface FrameTree {
  nodes: unknown;
  /** The element that the frame stands in; nothing for the page itself. */
  owner?: unknown;
}

/** What a form or a menu has been set to. */
const STATES: ReadonlySet<unknown> = new Set([
  'checked',
  'pressed',
  'selected',
  'expanded',
  'disabled',
]);

/** Boxes without a meaning, and the lines that a text breaks into. */
const SILENT: ReadonlySet<string> = new Set(['generic', 'none', 'InlineTextBox']);

/** Lines that lie deeper stand below one another: a script can put any number of boxes into each other. */
const MAX_INDENT = 100;

type Node = Record<string, unknown>;

const valueIn = (field: unknown) => record(field)?.value;
const childrenOf = (node: Node): unknown[] => (Array.isArray(node.childIds) ? node.childIds : []);

/** The nodes of all frames, each frame's below the element that it stands in. */
function joinFrames(frames: readonly FrameTree[]): Node[] {
  const all: Node[] = [];
  const elements = new Map<unknown, Node>();
  for (const [index, { nodes, owner }] of frames.entries()) {
    // Each frame counts its nodes anew.
    const named = (id: unknown) => `${index}/${id}`;
    const own = recordsOf(nodes).map((node) => ({
      ...node,
      nodeId: named(node.nodeId),
      childIds: childrenOf(node).map(named),
    }));
    const place = owner ? elements.get(owner) : undefined;
    if (place && own[0]) place.childIds = [...childrenOf(place), own[0].nodeId];
    for (const node of own) {
      all.push(node);
      const { backendDOMNodeId: element } = node as Node;
      if (!elements.has(element)) elements.set(element, node);
    }
  }
  return all;
}

function statesOf({ properties }: Node): string {
  const isOn = ({ name, value }: Node) => STATES.has(name) && String(valueIn(value)) === 'true';
  const names = recordsOf(properties)
    .filter(isOn)
    .map(({ name }) => name);
  return names.length > 0 ? `(${names.join(', ')})` : '';
}

/**
 * Writes a page's elements, a line for each, with the mark that it gets. Those that mean nothing by
 * themselves are left out.
 */
export function flattenAxTree(
  frames: readonly FrameTree[],
  markOf: (element: number, name: string) => string,
): string {
  const all = new Map(joinFrames(frames).map((node) => [node.nodeId, node]));
  const children = new Set([...all.values()].flatMap(childrenOf));
  const lines: string[] = [];

  /** Frames nest without a limit, so this keeps a list of its own. */
  const waiting = [...all.keys()]
    .filter((id) => !children.has(id))
    .map((id) => ({ id, depth: 0, above: '' }))
    .reverse();
  const seen = new Set<unknown>();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { id, depth, above } = next;
    const node = all.get(id);
    if (!node || seen.has(id)) continue;
    seen.add(id);
    const role = trimmed(valueIn(node.role)) ?? 'Generic';
    const name = trimmed(valueIn(node.name)) ?? '';
    const isSilent = SILENT.has(role) && (!name || role === 'InlineTextBox');
    const isRepeated = role === 'StaticText' && name === above;
    const isLine = node.ignored !== true && !isSilent && !isRepeated;
    if (isLine) {
      const { backendDOMNodeId: element } = node;
      const value = trimmed(String(valueIn(node.value) ?? ''));
      const words = [
        typeof element === 'number' && markOf(element, name),
        role,
        name && JSON.stringify(name),
        value && `= ${JSON.stringify(value)}`,
        statesOf(node),
      ];
      lines.push(`${'  '.repeat(Math.min(depth, MAX_INDENT))}- ${words.filter(Boolean).join(' ')}`);
    }
    const below = { depth: isLine ? depth + 1 : depth, above: isLine ? name : above };
    for (const child of childrenOf(node).toReversed()) waiting.push({ id: child, ...below });
  }
  return lines.join('\n') || '(empty)';
}
