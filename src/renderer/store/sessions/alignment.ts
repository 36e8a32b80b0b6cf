import { translator } from '#renderer/foundation';
import { folderKey } from '../rules/folders.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';

/**
 * Makes a session's project the active one, or none when the session has none. False when the user
 * went elsewhere meanwhile; fails when the project cannot be opened.
 */
export type AlignProject = (
  projectPath: string | null | undefined,
  navigationIntent: number,
) => Promise<boolean>;

export function createProjectAlignment(store: StoreAccess, runtime: SessionRuntime): AlignProject {
  return async (projectPath, navigationIntent) => {
    const { workspace, activeProjectPath, activateProject, clearProject } = store.get();
    const isCurrent = () => runtime.navigationIntentIsCurrent(navigationIntent);
    const key = folderKey(projectPath);
    const isElsewhere = runtime.mainProject.isElsewhere();
    if (!projectPath || !key) {
      if (workspace || isElsewhere) await clearProject({ navigationIntent });
    } else if (isElsewhere || key !== folderKey(activeProjectPath)) {
      const activated = await activateProject(projectPath, { navigationIntent });
      if (!activated && isCurrent()) {
        throw new Error(translator.t('errors.workspaceActivationFailed'));
      }
    }
    return isCurrent();
  };
}
