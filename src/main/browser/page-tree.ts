import { record, recordsOf, trimmed } from '#shared/values';

/** The elements of a page as text, a line for each. */
export interface PageTree {
  text: string;
  /** The element behind the mark of each line. */
  nodes: ReadonlyMap<string, number>;
}

/** Boxes without a meaning, and the lines that a text breaks into. */
const SILENT: ReadonlySet<string> = new Set(['generic', 'none', 'InlineTextBox']);

const valueIn = (field: unknown) => record(field)?.value;

/** Writes the browser's accessibility tree. Elements that mean nothing by themselves are left out. */
export function writePageTree(given: unknown): PageTree {
  const all = new Map(recordsOf(given).map((node) => [node.nodeId, node]));
  const childrenOf = (node: Record<string, unknown>): unknown[] =>
    Array.isArray(node.childIds) ? node.childIds : [];
  const children = new Set([...all.values()].flatMap(childrenOf));
  const lines: string[] = [];
  const nodes = new Map<string, number>();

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
      const uid = `e${lines.length + 1}`;
      const value = trimmed(String(valueIn(node.value) ?? ''));
      if (typeof node.backendDOMNodeId === 'number') nodes.set(uid, node.backendDOMNodeId);
      const words = [
        uid,
        role,
        name && JSON.stringify(name),
        value && `= ${JSON.stringify(value)}`,
      ];
      lines.push(`${'  '.repeat(depth)}- ${words.filter(Boolean).join(' ')}`);
    }
    const below = { depth: isLine ? depth + 1 : depth, above: isLine ? name : above };
    for (const child of childrenOf(node).toReversed()) waiting.push({ id: child, ...below });
  }
  return { text: lines.join('\n') || '(empty)', nodes };
}
