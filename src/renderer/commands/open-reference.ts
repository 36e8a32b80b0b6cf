import { api, translator } from '#renderer/foundation';
import {
  BROWSER_VIEW,
  FILE_MANAGER_VIEW,
  FOLDER_MIME_TYPE,
  fileManagerTab,
  findSession,
  hasPluginView,
  useAppStore,
} from '#renderer/store';
import { legibleName } from '#shared/legible';
import { showErrorToast } from './commands.ts';
import { isWebAddress, type ReferenceTarget, resolveWorkspacePath } from './references.ts';

const MAIL_ADDRESS = /^mailto:/i;

/** Opens an address of the web where the user wants links to open, and mail in its program. */
export function openLink(address: string): void {
  const url = address.trim();
  const { settings, activeSessionId, page, setPage, openUrlInWorkPanel } = useAppStore.getState();
  const isExternal = settings?.linkOpenTarget === 'external' || !activeSessionId;
  if (MAIL_ADDRESS.test(url) || (isWebAddress(url) && isExternal)) {
    api.browserOpenExternal(url).catch(showErrorToast);
  } else if (isWebAddress(url)) {
    if (page !== 'chat') setPage('chat', { record: false });
    openUrlInWorkPanel(url);
  }
}

export interface FileReference {
  /** The path as a text mentions it. */
  path: string;
  /** The folder that "./" and "../" start from. */
  baseDir?: string | undefined;
  mimeType?: string | undefined;
}

export interface ResolvedFile {
  /**
   * The path as the work panel names it: relative within the primary project, otherwise absolute.
   */
  path: string;
  absolutePath: string;
  /** Within its project, if it lies in one. */
  relativePath?: string;
  isPrimary: boolean;
}

/** Finds the file that is meant. Tells the user when there is none. */
export async function resolveFileReference(file: FileReference): Promise<ResolvedFile | undefined> {
  const { sessions, workspace, activeSessionId, showToast } = useAppStore.getState();
  const path = file.path.trim();
  if (!path) return undefined;
  const { machine } = findSession({ sessions }, activeSessionId) ?? {};
  if (machine) {
    // A file of the same name here is another one.
    const text = translator.t('chat.fileElsewhere', { machine: legibleName(machine) });
    showToast(text, { variant: 'info' });
    return undefined;
  }
  const isRelative = /^\.\.?\//.test(path);
  const sent = (isRelative && resolveWorkspacePath(path, workspace?.path, file.baseDir)) || path;
  try {
    const { match } = await api.fsResolveRef(sent, activeSessionId);
    if (match) {
      const { root, absolutePath, relativePath, projectRoot } = match;
      if (root !== 'workspace') return { path: absolutePath, absolutePath, isPrimary: false };
      const isPrimary = projectRoot?.primary ?? true;
      return {
        path: isPrimary ? relativePath : absolutePath,
        absolutePath,
        relativePath,
        isPrimary,
      };
    }
    const name = legibleName(path);
    showToast(translator.t('chat.fileRefMissing', { name }), { variant: 'error' });
  } catch (error) {
    showErrorToast(error);
  }
  return undefined;
}

/** Shows a folder of the project among its files. False when there is none of that name. */
async function openFolder({ path, baseDir }: FileReference): Promise<boolean> {
  // Most files have an ending, and no folder has to be looked for.
  if (/\.\w+$/.test(path)) return false;
  const { workspace, sessions, activeSessionId, openFileInWorkPanel } = useAppStore.getState();
  const folder = resolveWorkspacePath(path, workspace?.path, baseDir);
  if (!folder || findSession({ sessions }, activeSessionId)?.machine) return false;
  const isThere = await api.fsList(folder).then(
    () => true,
    () => false,
  );
  if (isThere) openFileInWorkPanel(folder, FOLDER_MIME_TYPE);
  return isThere;
}

/** Shows a file or folder in the work panel; a page of the project in its browser. */
export async function openFileReference(reference: FileReference): Promise<void> {
  if (await openFolder(reference)) return;
  const file = await resolveFileReference(reference);
  if (!file) return;
  const { pluginViews, openUrlInWorkPanel, openWorkPanelTab, openFileInWorkPanel } =
    useAppStore.getState();
  const isPage = file.isPrimary && /\.html?$/i.test(file.path);
  if (isPage && hasPluginView(pluginViews, BROWSER_VIEW)) openUrlInWorkPanel(file.path);
  else if (file.relativePath && hasPluginView(pluginViews, FILE_MANAGER_VIEW)) {
    openWorkPanelTab(fileManagerTab(file.path));
  } else openFileInWorkPanel(file.path, reference.mimeType);
}

export function openReference(target: ReferenceTarget): void {
  if (target.kind === 'url') openLink(target.url);
  else void openFileReference(target);
}

export async function revealFileReference(reference: FileReference): Promise<void> {
  const file = await resolveFileReference(reference);
  if (!file) return;
  try {
    await api.fsReveal(file.path);
  } catch {
    const text = translator.t('chat.fileRevealFailed');
    useAppStore.getState().showToast(text, { variant: 'error' });
  }
}

/** Copies the path of a file, whole or as it is called within its project. */
export async function copyFilePath(
  reference: FileReference,
  form: 'absolute' | 'relative',
): Promise<void> {
  const { showToast } = useAppStore.getState();
  const file = await resolveFileReference(reference);
  if (!file) return;
  const path = form === 'absolute' ? file.absolutePath : file.relativePath;
  if (!path) {
    showToast(translator.t('chat.relativePathUnavailable'), { variant: 'error' });
    return;
  }
  try {
    await navigator.clipboard.writeText(path);
    showToast(translator.t('chat.copied'), { variant: 'success' });
  } catch {
    showToast(translator.t('chat.copyFailed'), { variant: 'error' });
  }
}
