import { type ApplicationAppearanceState, dialogOwner, type MainWindowState } from '#main/core';
import type { Dialogs, OpenDialogOptions } from '#platform';
import type { InstalledPluginRecord } from '#shared/host';
import type { PluginAccessReview } from '#shared/ipc';
import { resolveLocale } from '#shared/locales';
import { resolveFsAccess } from '#shared/plugins';
import type { TextKey } from '#shared/texts';
import { textsIn } from '#shared/translations';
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
  return { kind, path, id, name, version, permissions, fs, addedPermissions };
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

export interface PluginPickerOptions {
  dialogs: Pick<Dialogs, 'open'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
}

/** Lets the user choose a file or a folder, in one dialog at a time; nothing when they do not. */
export function createPluginPicker({ dialogs, state }: PluginPickerOptions) {
  let isOpen = false;
  return async (
    title: TextKey,
    options: Omit<OpenDialogOptions, 'title'>,
  ): Promise<string | undefined> => {
    if (isOpen) return undefined;
    isOpen = true;
    try {
      const { text } = textsIn(resolveLocale(state.updaterLocale));
      const { paths } = await dialogs.open({ ...options, title: text(title) }, dialogOwner(state));
      return paths[0];
    } finally {
      isOpen = false;
    }
  };
}
