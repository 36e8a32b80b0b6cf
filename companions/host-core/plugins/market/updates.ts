/*
 * Compares an installed plugin's manifest with the version its catalogue offers, and names the
 * permissions that would be new.
 */
import { compareVersions, validate } from 'compare-versions';
import type { PluginUpdate } from '#shared/host';
import { type PluginManifest, resolveFsAccess } from '#shared/plugins';
import type { PluginEntry } from '../registry.ts';
import { isInstallable, offeredVersion } from './catalogue.ts';
import type { Catalogue } from './catalogues.ts';

/** The update that a catalogue has for an installed plugin. Only those of the market get any. */
export function updateFor(
  catalogue: Catalogue | undefined,
  entry: PluginEntry,
  manifest: PluginManifest,
): PluginUpdate | undefined {
  const plugin = entry.source === 'market' ? catalogue?.plugins.get(entry.id) : undefined;
  const offered = plugin && offeredVersion(plugin);
  // `compareVersions` throws on a malformed version, so the installed one is checked first.
  if (!offered || !isInstallable(offered) || !validate(manifest.version)) return undefined;
  // From 1.9.0 to 1.10.0 is an update, as parts compare as numbers; an equal or older offer is
  // none.
  if (compareVersions(offered.version, manifest.version) <= 0) return undefined;

  const declared = resolveFsAccess(manifest).permissions;
  const added = resolveFsAccess(offered).permissions.filter((name) => !declared.includes(name));
  const { heldBack } = entry;
  // Permissions found during an earlier attempt count for that version alone; a newer offer starts
  // without them.
  const hidden = heldBack?.version === offered.version ? (heldBack.permissionDiff ?? []) : [];
  const permissionDiff = [...new Set([...added, ...hidden])];
  return { version: offered.version, ...(permissionDiff.length > 0 && { permissionDiff }) };
}
