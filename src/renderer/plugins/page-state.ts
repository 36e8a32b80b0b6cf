import { create } from 'zustand';
import { EVERYTHING } from '#renderer/market';
import type { PluginAccessReview } from '#shared/ipc';
import type { TextKey } from '#shared/texts';

export type PluginsTab = 'installed' | 'market';

/** The place where the user was on the page, kept while another page is shown. */
export const usePluginsView = create(() => ({
  tab: 'installed' as PluginsTab,
  installedQuery: '',
  choice: EVERYTHING,
}));

/** The text of the page while the market is asked, which takes long when the service is slow. */
export const useUpdateTask = create<{ textKey?: TextKey | undefined }>()(() => ({}));

/** The question to the user before a version of the market is installed. */
export interface PendingInstall {
  id: string;
  name: string;
  version?: string;
  /** All that it gets. */
  permissions: readonly string[];
  /** Permissions that the installed version does not have. */
  newPermissions: readonly string[];
}

export type PluginDialog =
  | { kind: 'install'; pendingInstall: PendingInstall }
  | {
      kind: 'access';
      review: PluginAccessReview;
      /** The folder of a plugin that was made a moment ago. It is opened after the answer. */
      newFolder?: string;
    }
  | { kind: 'settings'; pluginId: string }
  | { kind: 'templates' }
  | { kind: 'import' };

/** The dialog over the page. It goes with the page. */
export const usePluginDialog = create<{ dialog?: PluginDialog | undefined }>()(() => ({}));

export const openDialog = (dialog: PluginDialog) => usePluginDialog.setState({ dialog });
export const closeDialog = () => usePluginDialog.setState({ dialog: undefined });
