import type { InstalledPluginRecord } from '#shared/host';
import type { PluginAccessReview } from '#shared/ipc';
import { netDomainsOf, resolveFsAccess } from '#shared/plugins';
import { record } from '#shared/values';
import { requestedBeyond } from '../process/approval.ts';
import { readManifest, readRawManifest } from '../process/folders.ts';
import type { PluginRuntime } from '../process/runtime.ts';

/** The access that the plugin in a folder wants, for the user to judge before its code runs. */
export function reviewFolder(
  path: string,
  kind: PluginAccessReview['kind'] = 'load',
  addedPermissions: string[] = [],
): PluginAccessReview {
  const manifest = readManifest(path);
  const { id, name, version } = manifest;
  const { permissions, policy: fs } = resolveFsAccess(manifest);
  const hosts = netDomainsOf(manifest);
  return { kind, path, id, name, version, permissions, fs, hosts, addedPermissions };
}

/** The access that a plugin under development wants beyond what the user has accepted. */
export function addedAccess(
  { id, path = '' }: InstalledPluginRecord,
  plugins: Pick<PluginRuntime, 'devApproval'>,
): string[] {
  const raw = readRawManifest(path);
  const { permissions } = resolveFsAccess(record(raw) ?? {});
  const approval = plugins.devApproval(id);
  if (!approval) return permissions;
  const declined = permissions.filter((name) => !approval.permissions.includes(name));
  return [...new Set([...declined, ...requestedBeyond(approval.manifest, raw)])];
}
