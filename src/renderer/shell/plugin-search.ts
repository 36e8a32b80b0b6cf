import type { PluginRecord } from '#shared/ipc';
import { pluginName } from '#shared/plugins';
import { searchable } from '#shared/search';
import { record } from '#shared/values';

const PLUGIN_LAUNCH_HISTORY_KEY = 'wexa.desktop.pluginLaunchHistory';
const PLUGIN_LAUNCH_HISTORY_LIMIT = 24;

/** Answers the syllables of each Chinese character; letters stay as they are. */
export type Romanize = (text: string) => string[];

/** Letters and digits alone, without accents and capitals. */
export const normalizeSearchText = (text: string) =>
  searchable(text.normalize('NFKD').replace(/[\u0300-\u036f]/g, '')).replace(/[^\p{L}\p{N}]/gu, '');

const isLaunchablePlugin = ({ enabled, status, ui }: PluginRecord) =>
  enabled && status !== 'error' && !!ui?.panel;

/** A name as it is spoken, and as the first letters of its syllables. */
function pinyinKeys(name: string, romanize: Romanize) {
  const syllables = romanize(name);
  return {
    full: normalizeSearchText(syllables.join('')),
    initials: normalizeSearchText(syllables.map(([first = '']) => first).join('')),
  };
}

/** How well a plugin answers the query: 1 is best, nothing is no answer at all. */
function scoreOf(plugin: PluginRecord, query: string, romanize: Romanize): number | undefined {
  if (query === '') return 0;
  const names = [pluginName(plugin), plugin.id].map(normalizeSearchText);
  const { full, initials } = pinyinKeys(pluginName(plugin), romanize);
  const tests = [
    names.includes(query),
    names.some((name) => name.startsWith(query)),
    full.startsWith(query),
    initials.startsWith(query),
    names.some((name) => name.includes(query)),
    full.includes(query) || initials.includes(query),
    normalizeSearchText(plugin.description ?? '').includes(query),
  ];
  const index = tests.indexOf(true);
  return index < 0 ? undefined : index + 1;
}

/** The plugins with a window that answer the query. Of equals, what was opened last comes first. */
export function rankLaunchablePlugins(
  plugins: readonly PluginRecord[],
  query: string,
  history: readonly string[],
  romanize: Romanize,
): PluginRecord[] {
  const wanted = normalizeSearchText(query);
  const age = ({ id }: PluginRecord) =>
    history.includes(id) ? history.indexOf(id) : history.length;
  return plugins
    .filter(isLaunchablePlugin)
    .flatMap((plugin) => {
      const score = scoreOf(plugin, wanted, romanize);
      return score === undefined ? [] : { plugin, score };
    })
    .sort(
      (one, other) =>
        one.score - other.score ||
        age(one.plugin) - age(other.plugin) ||
        pluginName(one.plugin).localeCompare(pluginName(other.plugin)),
    )
    .map(({ plugin }) => plugin);
}

interface LaunchHistoryEntry {
  id: string;
  usedAt: number;
}

function readLaunches(): LaunchHistoryEntry[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(PLUGIN_LAUNCH_HISTORY_KEY) ?? '[]');
    if (!Array.isArray(stored)) return [];
    return stored
      .flatMap((entry) => {
        const { id, usedAt } = record(entry) ?? {};
        return typeof id === 'string' && typeof usedAt === 'number' ? { id, usedAt } : [];
      })
      .sort((one, other) => other.usedAt - one.usedAt)
      .slice(0, PLUGIN_LAUNCH_HISTORY_LIMIT);
  } catch {
    return [];
  }
}

/** The plugins that were opened last, the newest first. */
export const readLaunchHistory = (): string[] => readLaunches().map(({ id }) => id);

export function recordPluginLaunch(id: string): void {
  const others = readLaunches().filter((launch) => launch.id !== id);
  const launches = [{ id, usedAt: Date.now() }, ...others].slice(0, PLUGIN_LAUNCH_HISTORY_LIMIT);
  try {
    localStorage.setItem(PLUGIN_LAUNCH_HISTORY_KEY, JSON.stringify(launches));
  } catch {
    // Without storage, plugins come by their names.
  }
}
