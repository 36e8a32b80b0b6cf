/*
 * Carries out what the settings offer for a project, through the app store. `openProject` shows
 * its own errors and answers with a boolean, whereas the other actions let failures through to the
 * caller. Those that may switch away from the settings set the projects tab again afterwards.
 */
import { deleteProject, showErrorToast } from '#renderer/commands';
import { translator } from '#renderer/foundation';
import { folderKey, sameFolder, useAppStore } from '#renderer/store';
import type { ProjectIndexEntry } from './project-index.ts';

/**
 * Gives the state of the moment, so call it again after an `await` instead of keeping an earlier
 * result.
 */
const store = useAppStore.getState;

export const isActiveProject = ({ path }: Pick<ProjectIndexEntry, 'path'>) =>
  sameFolder(store().workspace?.path, path);

/** Shows a project, archived or not; answers whether it is there now. */
export async function openProject(entry: ProjectIndexEntry): Promise<boolean> {
  const { path, archived } = entry;
  try {
    // A refusal by `activateProject` is turned into an error, so it ends in the same toast as a
    // thrown one.
    if (isActiveProject(entry)) store().setPage('chat');
    else if (!(await store().activateProject(path))) throw new Error(translator.t('project.none'));
    // Comes after the opening, so a project that fails to open stays archived.
    if (archived) store().restoreProject(path);
    return true;
  } catch (error) {
    showErrorToast(error);
    return false;
  }
}

export async function startTask({ path, archived }: ProjectIndexEntry): Promise<void> {
  if (archived) store().restoreProject(path);
  await store().newSession({ projectPath: path });
  store().setPage('chat');
}

export async function openSession(entry: ProjectIndexEntry, sessionId: string): Promise<void> {
  // Checked again because another project may have become active while this one was opening.
  if (!(await openProject(entry)) || !isActiveProject(entry)) return;
  await store().selectSession(sessionId);
  if (store().sessionMeta[sessionId]?.archived) store().restoreSession(sessionId);
}

/** Puts a project away or back. What was active makes way for the one that was opened before it. */
export async function toggleArchived(entry: ProjectIndexEntry): Promise<void> {
  const { path, archived } = entry;
  if (archived) return store().restoreProject(path);
  if (isActiveProject(entry)) {
    const { openProjectPaths, projectMeta, activateProject, clearProject } = store();
    const key = folderKey(path);
    // Searches from the end and skips the project itself and archived ones: with `/a`, `/b`, `/c`
    // open and `/b` archived, putting `/c` away leads to `/a`.
    const next = openProjectPaths.findLast((open) => {
      const other = folderKey(open) ?? '';
      return other !== key && !projectMeta[other]?.archived;
    });
    // A failed switch throws here, before the project is archived.
    if (!next) await clearProject();
    else if (!(await activateProject(next))) throw new Error(translator.t('project.none'));
    store().setSettingsTab('projects');
  }
  store().archiveProject(path);
}

export async function closeProject({ path }: ProjectIndexEntry): Promise<void> {
  await store().closeProject(path);
  store().setSettingsTab('projects');
}

export async function removeProject(entry: ProjectIndexEntry): Promise<void> {
  // Has to be read before the deletion, which changes what is active.
  const wasActive = isActiveProject(entry);
  await deleteProject(entry);
  // Deleting the active project has shown another page: come back to this one.
  if (wasActive) store().setSettingsTab('projects');
}
