/*
 * Has the store delete the project and shows a toast only after that succeeded. Failures are
 * thrown on to the caller.
 */
import { translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { ErrorCodes } from '#shared/errors';
import { record } from '#shared/values';

/** Deletes a project with its sessions, and says so. Its folder stays. */
export async function deleteProject({ path, name }: { path: string; name: string }) {
  const { deleteProject: remove, showToast } = useAppStore.getState();
  try {
    await remove(path);
  } catch (error) {
    // Only a conflict gets a translated message; other errors pass through unchanged.
    throw record(error)?.code === ErrorCodes.CONFLICT
      ? new Error(translator.t('project.deleteRunningBlocked'))
      : error;
  }
  showToast(translator.t('project.deleted', { name }), { variant: 'success' });
}
