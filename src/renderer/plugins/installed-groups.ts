/*
 * Narrows the installed plugins to those that match a query and splits them into labelled groups.
 * The key order of the label table is also the order of the groups, and a plugin lands in exactly
 * one of them.
 */
import type { PluginRecord } from '#shared/ipc';
import { pluginName } from '#shared/plugins';
import { mentions } from '#shared/search';

const GROUP_LABELS = {
  attention: 'plugins.groupAttention',
  updates: 'plugins.groupUpdates',
  active: 'plugins.groupActive',
  disabled: 'plugins.groupDisabled',
} as const;

type Group = keyof typeof GROUP_LABELS;

const INSTALLED_GROUP_ORDER = Object.keys(GROUP_LABELS) as Group[];

/**
 * The order of the checks decides: a failed plugin with an update counts as attention, and a
 * disabled one with an update as updates.
 */
function groupOf({ status, updateAvailable, enabled }: PluginRecord): Group {
  if (status === 'error') return 'attention';
  if (updateAvailable) return 'updates';
  return enabled ? 'active' : 'disabled';
}

export function findPlugins(plugins: readonly PluginRecord[], query: string): PluginRecord[] {
  return plugins.filter(({ name, id, description, author }) =>
    mentions([name, id, description, author], query),
  );
}

/** Sorts plugins into groups, those that need the user first. Empty groups are left out. */
export function groupPlugins(plugins: readonly PluginRecord[]) {
  // Equal names fall back to the id, so the order does not depend on the input.
  const sorted = plugins.toSorted(
    (left, right) =>
      pluginName(left).localeCompare(pluginName(right)) || left.id.localeCompare(right.id),
  );
  return INSTALLED_GROUP_ORDER.map((group) => ({
    group,
    labelKey: GROUP_LABELS[group],
    members: sorted.filter((plugin) => groupOf(plugin) === group),
  })).filter(({ members }) => members.length > 0);
}
