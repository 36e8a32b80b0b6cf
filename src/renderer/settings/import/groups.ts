import { fileReferenceName } from '#shared/composer';
import type { ImportSessionSummary } from '#shared/ipc';

export interface ImportGroup<Item> {
  id: string;
  name: string;
  /** The folder or file that its items come from. */
  path?: string | undefined;
  items: Item[];
}

/** Groups in the order in which each first occurs. */
export function groupBy<Item>(
  items: readonly Item[],
  describe: (item: Item) => Omit<ImportGroup<Item>, 'items'>,
): ImportGroup<Item>[] {
  const groups = new Map<string, ImportGroup<Item>>();
  for (const item of items) {
    const group = describe(item);
    const known = groups.get(group.id);
    if (known) known.items.push(item);
    else groups.set(group.id, { ...group, items: [item] });
  }
  return [...groups.values()];
}

/** By project; the chats without one come last. They are sorted already, so the groups are, too. */
export function groupByProject(
  sessions: readonly ImportSessionSummary[],
  noProject: string,
): ImportGroup<ImportSessionSummary>[] {
  const groups = groupBy(sessions, ({ projectPath }) => ({
    id: projectPath ?? '',
    name: projectPath ? fileReferenceName(projectPath) : noProject,
    path: projectPath ?? undefined,
  }));
  return [...groups.filter(({ id }) => id), ...groups.filter(({ id }) => !id)];
}

/** The machine that an address leads to, also where the address lacks its beginning. */
export const hostOfUrl = (address: string): string =>
  URL.parse(address)?.host || address.replace(/^https?:\/\//, '').replace(/\/.*/s, '');
