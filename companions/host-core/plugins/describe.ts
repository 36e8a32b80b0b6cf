/*
 * Builds the record that shows an installed plugin to others, joining its registry entry with the
 * manifest read afresh from its folder. If anything fails on the way, the plugin is still
 * described, from the entry alone, with status "error" and the message.
 */
import { stat } from 'node:fs/promises';
import { messageOf } from '#shared/errors';
import type { InstalledPluginRecord, PluginCapability, PluginUpdate } from '#shared/host';
import { type PluginManifest, resolveFsAccess, widerPermissions } from '#shared/plugins';
import { trimmed } from '#shared/values';
import { grantedOf } from './installer.ts';
import { readManifest } from './manifest.ts';
import type { PluginEntry } from './registry.ts';

export type UpdateOf = (entry: PluginEntry, manifest: PluginManifest) => PluginUpdate | undefined;

/**
 * Takes anything, so a list that is absent, empty or not an array counts as no contribution.
 */
const isFilled = (list: unknown) => Array.isArray(list) && list.length > 0;

/**
 * The Record type demands a test for each capability, so a new one in PluginCapability won't
 * compile until it is added here.
 */
const CAPABILITIES: Record<PluginCapability, (manifest: PluginManifest) => boolean> = {
  panel: ({ ui }) => ui?.panel !== undefined,
  views: ({ contributes }) => isFilled(contributes?.views),
  commands: ({ contributes }) => isFilled(contributes?.commands),
  // Plugins register them when they start, and few name them before.
  tools: ({ permissions }) => permissions?.includes('agent.tool.register') ?? false,
  agentExtension: ({ contributes }) => isFilled(contributes?.agentExtensions),
  skills: ({ contributes }) => isFilled(contributes?.skills),
  themes: ({ contributes }) => isFilled(contributes?.themes),
  mcp: ({ contributes }) => isFilled(contributes?.mcpServers),
  services: ({ contributes }) => isFilled(contributes?.services),
  bus: ({ contributes }) =>
    isFilled(contributes?.bus?.publish) || isFilled(contributes?.bus?.subscribe),
};

/** Name and description in the user's language, where the author has written them in it. */
function textsOf({ i18n, name, description }: PluginManifest, locale: string) {
  // Tries the full locale, then its language: for "de-AT" first "de-AT", then "de".
  const own = i18n?.[locale] ?? i18n?.[locale.split('-', 1)[0] ?? ''];
  // Uses || rather than ??, so that an empty translation also falls back to the manifest's own
  // text.
  return { name: own?.name || name, description: own?.description || trimmed(description) };
}

/** An installed plugin as others see it, from what is stored of it and from its manifest. */
export async function describePlugin(
  entry: PluginEntry,
  locale: string,
  updateOf: UpdateOf,
): Promise<InstalledPluginRecord> {
  const { id, source, path, enabled, autoUpdate, scope, granted, accepted } = entry;
  // The part that needs no manifest, shared by the good and the failed record.
  const stored: InstalledPluginRecord = {
    id,
    source,
    enabled,
    autoUpdate,
    bundled: source === 'bundled',
    ...(scope && { scope }),
  };
  try {
    const manifest = await readManifest(path);
    // Stands inside the try, so an error thrown here also ends in the failed record.
    const updateAvailable = updateOf(entry, manifest);
    const { author, version, ui, contributes } = manifest;
    const { description, name } = textsOf(manifest, locale);
    // Rights beyond those that the user has accepted wait for the next review. Hosts were not always
    // noted.
    const wider = accepted ? widerPermissions({ net: manifest.net, ...accepted }, manifest) : [];
    return {
      ...stored,
      path,
      name,
      version,
      status: 'ok',
      permissions: grantedOf(manifest, granted).filter((held) => !wider.includes(held)),
      capabilities: (Object.keys(CAPABILITIES) as PluginCapability[]).filter((kind) =>
        CAPABILITIES[kind](manifest),
      ),
      fs: resolveFsAccess(manifest).policy,
      settings: contributes?.settings ?? [],
      ...(description && { description }),
      ...(author && { author: typeof author === 'string' ? author : author.name }),
      ...(ui && { ui }),
      ...(updateAvailable && { updateAvailable }),
    };
  } catch (error) {
    // Tells a plugin with a broken manifest from one whose folder is gone. A failing stat counts
    // as gone, and the record then carries no path.
    const isThere = await stat(path).then(
      (found) => found.isDirectory(),
      () => false,
    );
    // Without a manifest there is no name to show and nothing to compare rights with, so the id
    // and the stored permissions stand in.
    return {
      ...stored,
      ...(isThere && { path }),
      name: id,
      permissions: granted,
      status: 'error',
      errorMessage: messageOf(error),
    };
  }
}
