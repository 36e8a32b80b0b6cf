import { Emitter, type Event } from '#platform';
import type { ContributionEntries, ContributionKind } from './entries.ts';

/** The list of all that plugins add now: written by the plugin runtime, read by everybody. */
export interface Contributions {
  /**
   * Adds an entry on behalf of its owner, such as one run of a plugin. It takes the place of an entry
   * of the same name, whoever owned that. A command of somebody else comes back once it is gone.
   */
  add<Kind extends ContributionKind>(
    kind: Kind,
    owner: object,
    entry: ContributionEntries[Kind],
  ): void;
  /** Removes one entry by its name, or only that of an owner; false when there is none. */
  remove(kind: ContributionKind, name: string, owner?: object): boolean;
  /** Removes everything that an owner has added, in one event. */
  release(owner: object): void;
  find<Kind extends ContributionKind>(
    kind: Kind,
    name: string,
  ): ContributionEntries[Kind] | undefined;
  /**
   * The entries of a kind in the order of the user's plugins, however late each one was loaded: the
   * model's cache holds only as long as its tools come in the same order.
   */
  list<Kind extends ContributionKind>(kind: Kind): readonly ContributionEntries[Kind][];
  /** Sets the order of the plugins. Those that it does not name come last. */
  arrange(pluginIds: readonly string[]): void;
  /** The kinds whose entries have changed. */
  readonly onChange: Event<readonly ContributionKind[]>;
}

/** The name of an entry among those of its kind. */
const NAMES: { [Kind in ContributionKind]: (entry: ContributionEntries[Kind]) => string } = {
  plugins: ({ pluginId }) => pluginId,
  commands: ({ id }) => id,
  tools: ({ fullName }) => fullName,
  skills: ({ id }) => id,
  themes: ({ id }) => id,
  agentExtensions: ({ id }) => id,
  shortcuts: ({ pluginId, id }) => `${pluginId}/${id}`,
  speechAdapters: ({ protocol }) => protocol,
};

interface Owned<Entry> {
  owner: object;
  entry: Entry;
}

type Tables = { [Kind in ContributionKind]: Map<string, Owned<ContributionEntries[Kind]>> };

export function createContributions(): Contributions {
  const changed = new Emitter<readonly ContributionKind[]>();
  const tables: Tables = {
    plugins: new Map(),
    commands: new Map(),
    tools: new Map(),
    skills: new Map(),
    themes: new Map(),
    agentExtensions: new Map(),
    shortcuts: new Map(),
    speechAdapters: new Map(),
  };
  const kinds = Object.keys(tables) as ContributionKind[];
  let places = new Map<string, number>();

  /** Commands whose place was taken, the latest last. */
  let covered: { name: string; owned: Owned<ContributionEntries['commands']> }[] = [];

  function uncover(name: string): void {
    const found = covered.findLast((one) => one.name === name);
    if (!found) return;
    covered = covered.filter((one) => one !== found);
    tables.commands.set(name, found.owned);
  }

  const placeOf = ({ entry }: Owned<{ pluginId: string }>) =>
    places.get(entry.pluginId) ?? places.size;

  return {
    onChange: changed.event,

    add(kind, owner, entry) {
      const name = NAMES[kind](entry);
      const table = tables[kind];
      if (table.get(name)?.owner !== owner) {
        const owned = kind === 'commands' && tables.commands.get(name);
        if (owned) {
          covered = covered.filter((one) => one.name !== name || one.owned.owner !== owner);
          covered.push({ name, owned });
        }
        // An entry that passes to another owner goes behind what that one has added before.
        table.delete(name);
      }
      table.set(name, { owner, entry });
      changed.emit([kind]);
    },

    remove(kind, name, owner) {
      const table = tables[kind];
      const isCovered = owner !== undefined && table.get(name)?.owner !== owner;
      if (isCovered && kind === 'commands') {
        covered = covered.filter((one) => one.name !== name || one.owned.owner !== owner);
      }
      if (isCovered || !table.delete(name)) return false;
      if (kind === 'commands') uncover(name);
      changed.emit([kind]);
      return true;
    },

    release(owner) {
      covered = covered.filter(({ owned }) => owned.owner !== owner);
      const lost = kinds.filter((kind) => {
        const table = tables[kind];
        const names = [...table].flatMap(([name, owned]) => (owned.owner === owner ? name : []));
        for (const name of names) table.delete(name);
        if (kind === 'commands') names.forEach(uncover);
        return names.length > 0;
      });
      if (lost.length > 0) changed.emit(lost);
    },

    find: (kind, name) => tables[kind].get(name)?.entry,

    list: (kind) =>
      [...tables[kind].values()]
        .sort((one, other) => placeOf(one) - placeOf(other))
        .map(({ entry }) => entry),

    arrange(pluginIds) {
      places = new Map(pluginIds.map((id, place) => [id, place]));
    },
  };
}
