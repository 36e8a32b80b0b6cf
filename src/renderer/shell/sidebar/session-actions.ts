import { focusComposer, openSession, showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import {
  displayTitle,
  folderKey,
  isPendingProposal,
  type SessionRow,
  useAppStore,
} from '#renderer/store';
import { buildSessionTree, replacementFor, type SidebarProjectGroup } from './session-tree.ts';

const store = useAppStore.getState;

/** Sessions of the agent's own history are read only. */
export const isReadOnly = ({ source }: SessionRow) => source === 'wexa-native';

export async function startSession(projectPath: string | null): Promise<void> {
  await store().newSession({ projectPath });
  focusComposer();
}

/** False when the user went elsewhere meanwhile. */
export async function ensureProjectActive(path: string): Promise<boolean> {
  const key = folderKey(path);
  if (!key) return false;
  const { activeProjectPath, workspace, activateProject } = store();
  if (key === folderKey(activeProjectPath ?? workspace?.path)) return true;
  return (await activateProject(path)) !== null;
}

/** Whether the user has opened another session than those that go: then they stay with it. */
function isElsewhere(gone: ReadonlySet<string>): boolean {
  const { selectingSessionId, activeSessionId } = store();
  const shown = selectingSessionId ?? activeSessionId;
  return shown !== undefined && !gone.has(shown);
}

const newSessionIn = ({ projectPath }: SessionRow) =>
  store().newSession({ projectPath: projectPath || null });

/** A way back, for a few seconds; later the list shows what is archived when it is asked to. */
function offerToRestore(text: string, restore: () => void): void {
  const action = { label: translator.t('nav.restoreTask'), run: restore };
  store().showToast(text, { action, duration: 8000 });
}

/** Archives a session that rests. What was on screen makes way for the next of its list. */
export async function archiveSession(session: SessionRow): Promise<void> {
  const { id, title } = session;
  if (store().activeSessionId === id) {
    const next = replacementFor(buildSessionTree(store()), session);
    if (next) await openSession(next.id);
    store().archiveSession(id);
    if (!next) {
      try {
        await newSessionIn(session);
      } catch (error) {
        store().restoreSession(id);
        throw error;
      }
    }
  } else {
    store().archiveSession(id);
  }
  offerToRestore(translator.t('nav.sessionArchived', { title: displayTitle(title) }), () =>
    store().restoreSession(id),
  );
}

export async function deleteSession(session: SessionRow): Promise<void> {
  const isActive = store().activeSessionId === session.id;
  const next =
    isActive && replacementFor(buildSessionTree(store()), session, { fromAnyProject: true });
  await store().deleteSession(session.id);
  if (isElsewhere(new Set([session.id]))) return;
  if (next) await openSession(next.id);
  else if (isActive) await newSessionIn(session);
}

/** Leaves the session on screen when it is one of those that have gone. */
async function leaveGone(gone: ReadonlySet<string>, wasActive: string | undefined): Promise<void> {
  if (!wasActive || !gone.has(wasActive) || isElsewhere(gone)) return;
  const next = store().sessions.find(({ id, archived }) => !gone.has(id) && !archived);
  await (next ? store().selectSession(next.id) : store().newSession({ projectPath: null }));
}

export async function archiveSessions(sessions: readonly SessionRow[]): Promise<void> {
  const { activeSessionId } = store();
  const ids = sessions.flatMap(({ id, archived }) => (archived ? [] : id));
  if (ids.length === 0) return;
  for (const id of ids) store().archiveSession(id);
  offerToRestore(translator.t('nav.sessionsArchived', { count: ids.length }), () => {
    for (const id of ids) store().restoreSession(id);
  });
  await leaveGone(new Set(ids), activeSessionId);
}

/** One after the other. What can't be deleted stays, and stays on screen. */
export async function deleteSessions(sessions: readonly SessionRow[]): Promise<void> {
  const { activeSessionId } = store();
  const gone = new Set<string>();
  for (const session of sessions) {
    if (isReadOnly(session)) continue;
    try {
      await store().deleteSession(session.id);
      gone.add(session.id);
    } catch (error) {
      showErrorToast(error);
    }
  }
  await leaveGone(gone, activeSessionId);
}

/** Archives a project in which nothing runs. The next one takes its place. */
export async function archiveProject({
  path,
  name,
  key,
  isActive,
}: SidebarProjectGroup): Promise<void> {
  if (isActive) {
    const { groups } = buildSessionTree(store());
    const next = groups.find((group) => group.key !== key && !group.mark.archived);
    if (!next) await store().clearProject();
    else if (!(await ensureProjectActive(next.path))) return;
  }
  store().archiveProject(path);
  offerToRestore(translator.t('nav.sessionArchived', { title: name }), () =>
    store().restoreProject(path),
  );
}

/** Moves sessions to an open project, and says how that went. */
export async function moveSessions(
  ids: readonly string[],
  target: SidebarProjectGroup,
): Promise<void> {
  const { t } = translator;
  let moved = 0;
  const warn = (text: string) => store().showToast(text, { variant: 'warning' });
  const move = async (id: string) => {
    if (store().runningSessions[id]) warn(t('nav.moveRunningSessionBlocked'));
    // A plan's document stays in the old project, where approving the plan could not find it.
    else if (isPendingProposal(store().pendingPlans[id])) warn(t('nav.moveWaitingPlanBlocked'));
    else if (await store().moveSessionProject(id, target.path)) moved += 1;
    else warn(t('nav.moveSessionUnavailable'));
  };
  for (const id of ids) await move(id).catch(showErrorToast);
  if (moved === 0) return;
  store().showToast(t('nav.sessionMoved', { name: target.name }), { variant: 'success' });
}

/** Lets the user show where a project's folder is now, and takes its sessions there. */
export async function relocateProject({ path, name, key }: SidebarProjectGroup): Promise<void> {
  const [folder] = (await api.pickProjectFolders()).folders;
  if (!folder || folderKey(folder) === key) return;
  const { groups } = await api.listProjectGroups();
  const group = groups.find(({ primaryPath }) => folderKey(primaryPath) === key);
  if (group) {
    const others = group.roots.flatMap((root) =>
      root.path === group.primaryPath ? [] : root.path,
    );
    await api.updateProjectGroup(group.id, group.name, [folder, ...others]);
  }
  if (!(await store().activateProject(folder))) return;
  const members = store().sessions.filter(({ projectPath }) => folderKey(projectPath) === key);
  for (const { id } of members) {
    if (!(await store().moveSessionProject(id, folder))) return;
  }
  store().renameProject(folder, name);
  await store().deleteProject(path);
}
