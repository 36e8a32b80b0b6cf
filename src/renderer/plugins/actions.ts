import { showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { PluginAccessReview, PluginTemplateName } from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import { closeDialog, openDialog, useUpdateTask } from './page-state.ts';

const refresh = () => useAppStore.getState().refreshPlugins();

const say = (
  key: TextKey,
  values?: Record<string, string | number>,
  variant: 'success' | 'info' | 'warning' = 'success',
) => useAppStore.getState().showToast(translator.t(key, values), { variant });

const changes = new Map<string, Promise<void>>();

/**
 * Changes something about a plugin, after the changes before it, and shows the list as it is then.
 * Failures become toasts.
 */
export async function change(id: string, action: () => Promise<unknown>): Promise<void> {
  const latest = (changes.get(id) ?? Promise.resolve())
    .then(action)
    // A plugin that could not be started is in the list all the same, and its row says why.
    .then(refresh, (error) => {
      showErrorToast(error);
      return refresh();
    })
    .catch(showErrorToast);
  changes.set(id, latest);
  await latest;
  if (changes.get(id) === latest) changes.delete(id);
}

/** Each of these has the user pick a folder or a package, and opens the review of what is in it. */
async function pick(
  ask: () => Promise<{ canceled: true } | { canceled: false; review: PluginAccessReview }>,
) {
  const answer = await ask();
  if (!answer.canceled) openDialog({ kind: 'access', review: answer.review });
}
export const loadDevPlugin = () => pick(api.loadDevPlugin).catch(showErrorToast);

/** Has the page say what is under way until it has ended. */
async function saying<Answer>(textKey: TextKey, ask: () => Promise<Answer>): Promise<Answer> {
  useUpdateTask.setState({ textKey });
  try {
    return await ask();
  } finally {
    useUpdateTask.setState({ textKey: undefined });
  }
}

/** The entries of the page's menu, in their order. */
export const overflowActions = {
  async checkUpdates() {
    const { updates } = await saying('updates.checking', () => api.marketCheckUpdates(true));
    await refresh();
    const count = updates.length;
    say('plugins.updatesFound', { count }, count > 0 ? 'success' : 'info');
  },
  async applyAutoUpdates() {
    const { results, failed } = await saying('plugins.applyingAutoUpdates', () =>
      api.marketApplyUpdates(true),
    );
    await refresh();
    say('plugins.autoUpdatesApplied', { count: results.length });
    for (const { id, error } of failed) showErrorToast(new Error(`${id}: ${error}`));
  },
  installPackage: () => pick(api.installPluginFromPackage),
  loadDev: () => pick(api.loadDevPlugin),
  async importExtension() {
    openDialog({ kind: 'import' });
  },
  async newFromTemplate() {
    openDialog({ kind: 'templates' });
  },
};

/** Has the user pick an agent extension and makes a plugin of it, which runs at once. */
export async function importExtension(): Promise<void> {
  const answer = await api.importWexaExtension();
  closeDialog();
  if (answer.canceled) return;
  await refresh().catch(showErrorToast);
  const { id, dependencies } = answer;
  if (dependencies.state === 'failed') {
    const error = dependencies.error ?? '';
    say('plugins.importExtensionDepsFailed', { id, error }, 'warning');
  } else say('plugins.importExtensionDone', { id });
}

export async function reloadPlugin(id: string): Promise<void> {
  try {
    const { review } = await api.reloadPlugin(id);
    if (review) return openDialog({ kind: 'access', review });
    say('plugins.reloadDone');
  } catch (error) {
    showErrorToast(error);
  }
  await refresh().catch(showErrorToast);
}

/** Has the user pick a folder and writes a new plugin there. It runs once its review is accepted. */
export async function createFromTemplate(template: PluginTemplateName): Promise<void> {
  const answer = await api.createPluginFromTemplate(template);
  if (answer.canceled) return closeDialog();
  openDialog({ kind: 'access', review: answer.review, newFolder: answer.dir });
}

const ACCEPT = {
  load: {
    send: ({ path, permissions }: PluginAccessReview) =>
      api.confirmLoadDevPlugin({ path, grantedPermissions: permissions }),
    done: 'plugins.loadDevDone',
  },
  install: {
    send: ({ path, permissions }: PluginAccessReview) =>
      api.confirmPluginInstall({ path, grantedPermissions: permissions }),
    done: 'plugins.installPackageDone',
  },
  reload: {
    send: ({ id, permissions }: PluginAccessReview) =>
      api.confirmReloadPlugin({ id, grantedPermissions: permissions }),
    done: 'plugins.reloadDone',
  },
} as const;

/** The folder of a new plugin becomes the open project, which leads to the chat. */
export async function openNewPlugin(folder: string | undefined) {
  if (folder === undefined) return undefined;
  return useAppStore.getState().activateProject(folder);
}

/** Grants what the review has named, and nothing else. After a failure the review is still open. */
export async function confirmReview(review: PluginAccessReview, newFolder?: string): Promise<void> {
  const { send, done } = ACCEPT[review.kind];
  await send(review);
  closeDialog();
  await refresh().catch(showErrorToast);
  if (newFolder === undefined) return say(done);
  const project = await openNewPlugin(newFolder).catch(showErrorToast);
  say(project ? 'plugins.newFromTemplateOpened' : 'plugins.newFromTemplateDone', {
    name: review.name,
  });
}
