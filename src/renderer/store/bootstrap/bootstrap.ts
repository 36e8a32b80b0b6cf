import { api } from '#renderer/foundation';
import { PROTOCOL_VERSION } from '#shared/app';
import type { PlanProposal } from '#shared/chat';
import { ErrorCodes, messageOf } from '#shared/errors';
import { latestSessionOutcomes } from '#shared/notices';
import type { AppSettings } from '#shared/settings';
import { orNothing } from '../areas.ts';
import { readKnownModels } from '../catalog/known-models.ts';
import { restoreDrafts } from '../drafts/kept-drafts.ts';
import { withNavEntry } from '../navigation/nav-stack.ts';
import { showDraft } from '../navigation/on-screen.ts';
import { openPlanArtifact } from '../plans/plan-state.ts';
import {
  promoteProjectPath,
  upsertWorkspace,
  withProjectDisplayName,
} from '../projects/open-projects.ts';
import { isPendingProposal, latestProposalOf, planningStateForMode } from '../rules/proposals.ts';
import { saveSidebarPreferences } from '../sidebar/preferences.ts';
import { projectFromPath } from '../sidebar/projects.ts';
import { recordRecentProject } from '../sidebar/recent-projects.ts';
import type { AppState, BySession, SessionRow } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import type { Transcripts } from '../transcripts/transcripts.ts';
import type { BootstrapActions } from './bootstrap-actions.ts';

const NOTIFICATION_LIMIT = 200;

/** Everything that the first screen shows beside the sessions, at one moment. */
async function readSnapshot() {
  const [version, health, providers, project, onboarding, plugins, inbox, pendingPlans] =
    await Promise.all([
      api.getVersion(),
      api.health(),
      api.listProviders(),
      api.getProject(),
      api.getOnboarding(),
      orNothing(api.listPlugins(), { plugins: [] }),
      api.listNotifications({ limit: NOTIFICATION_LIMIT }),
      api.pendingPlans(),
    ]);
  return {
    version,
    healthOk: health.ok,
    providers: providers.providers,
    workspace: project.workspace,
    onboarding,
    plugins: plugins.plugins,
    inbox,
    plans: pendingPlans.plans,
  };
}

type Snapshot = Awaited<ReturnType<typeof readSnapshot>>;

/** Page and application are made for each other; the error of an earlier try is over. */
function versionError({
  protocolVersion,
}: Snapshot['version']): Pick<AppState, 'error' | 'errorCode'> {
  if (protocolVersion === PROTOCOL_VERSION) return { error: null, errorCode: null };
  return {
    error: `Protocol mismatch: UI ${PROTOCOL_VERSION} vs app ${protocolVersion}`,
    errorCode: ErrorCodes.PROTOCOL_MISMATCH,
  };
}

const planningStatesOf = (sessions: readonly SessionRow[]) =>
  Object.fromEntries(sessions.map(({ id, mode }) => [id, planningStateForMode(mode)]));

function planning(
  sessions: readonly SessionRow[],
  plans: readonly PlanProposal[],
): Pick<AppState, 'planningStates' | 'pendingPlans' | 'planCheckpoints'> {
  const pendingPlans: BySession<PlanProposal> = {};
  for (const plan of plans) if (isPendingProposal(plan)) pendingPlans[plan.sessionId] = plan;
  const planSessions = new Set(plans.map(({ sessionId }) => sessionId));
  const checkpoints = [...planSessions].flatMap((id) => {
    const latest = latestProposalOf(plans, id);
    return latest ? [[id, latest] as const] : [];
  });
  return {
    pendingPlans,
    planCheckpoints: Object.fromEntries(checkpoints),
    planningStates: {
      ...planningStatesOf(sessions),
      ...Object.fromEntries(Object.keys(pendingPlans).map((id) => [id, 'awaiting_approval'])),
    },
  };
}

function projects(
  { projectMeta, openProjectPaths: known }: AppState,
  active: Snapshot['workspace'],
): Pick<AppState, 'workspace' | 'activeProjectPath' | 'openProjectPaths' | 'openProjects'> {
  const workspace = active && withProjectDisplayName(active, projectMeta);
  const openProjectPaths = workspace ? promoteProjectPath(known, workspace.path) : known;
  const openProjects = openProjectPaths.map((path) =>
    withProjectDisplayName(projectFromPath(path), projectMeta),
  );
  return {
    workspace,
    activeProjectPath: workspace?.path,
    openProjectPaths,
    openProjects: workspace ? upsertWorkspace(openProjects, workspace) : openProjects,
  };
}

export interface BootstrapOptions {
  store: StoreAccess;
  transcripts: Transcripts;
}

export function createBootstrap({ store, transcripts }: BootstrapOptions): BootstrapActions {
  let latestRun = 0;

  const rememberProjects = () => {
    const state = store.get();
    saveSidebarPreferences(state);
    if (!state.workspace) return;
    const { path, name, branch } = state.workspace;
    try {
      recordRecentProject({ path, name: name || path, branch });
    } catch {
      // The list of recent projects is a convenience.
    }
  };

  /** A user who has already gone elsewhere, in a window that stands, stays there. */
  const showFirst = async (plans: readonly PlanProposal[], isElsewhere: boolean) => {
    const waiting = plans.filter(isPendingProposal);
    for (const plan of waiting) openPlanArtifact(plan, store.get());
    rememberProjects();
    if (isElsewhere) return;
    const [first] = waiting;
    if (first) {
      await store.get().selectSession(first.sessionId);
      return;
    }
    showDraft(transcripts, (state) => ({
      ...withNavEntry(state, { page: 'chat' }),
      draftConfiguration: null,
    }));
  };

  const listSessions = async () => {
    await store.get().refreshSessions();
    store.set(({ sessions, planningStates }) => ({
      planningStates: { ...planningStatesOf(sessions), ...planningStates },
    }));
  };

  const run = async (isCurrent: () => boolean, settings: Promise<AppSettings | null>) => {
    const { notifications: listedBefore } = store.get();
    const [stored, snapshot] = await Promise.all([settings, readSnapshot(), restoreDrafts()]);
    const providerModels = await readKnownModels(snapshot.providers);
    const { version, healthOk, providers, onboarding, plugins, inbox, plans } = snapshot;
    // Thousands of sessions would hold up all else, so they are asked for last. One can begin to
    // write without them, unless one of them is to be shown first.
    const isListFirst = plans.some(isPendingProposal);
    if (isListFirst) await listSessions();
    if (!isCurrent()) return;
    store.set((state) => ({
      ready: true,
      ...versionError(version),
      version,
      healthOk,
      settings: stored,
      areSessionsPending: !isListFirst && state.sessions.length === 0,
      providers,
      providerModels,
      onboarding,
      plugins,
      ...projects(state, snapshot.workspace),
      ...planning(state.sessions, plans),
      // A notification that has arrived meanwhile is newer than the list, which is then read anew.
      ...(state.notifications === listedBefore && {
        notifications: inbox.notifications,
        unreadNotificationCount: inbox.unreadCount,
        sessionOutcomes: latestSessionOutcomes(inbox.notifications),
      }),
    }));
    if (store.get().notifications !== inbox.notifications) {
      void store
        .get()
        .refreshNotifications()
        .catch(() => {});
    }
    const listing = isListFirst ? undefined : listSessions();
    // Told below, when it is waited for; the run may end before.
    listing?.catch(() => {});
    const begun = store.get();
    await store.get().refreshPluginViews();
    const now = store.get();
    const isElsewhere =
      now.page !== begun.page ||
      now.activeSessionId !== begun.activeSessionId ||
      now.selectingSessionId !== begun.selectingSessionId;
    if (isCurrent()) await showFirst(plans, isElsewhere);
    await listing;
  };

  return {
    async bootstrap() {
      latestRun += 1;
      const thisRun = latestRun;
      const isCurrent = () => latestRun === thisRun;
      const settings = api.getSettings();
      try {
        await run(isCurrent, settings);
      } catch (error) {
        // The language and the look of the page are worth having also then.
        const stored = await settings.catch(() => undefined);
        if (!isCurrent()) return;
        store.set({
          ready: true,
          healthOk: false,
          areSessionsPending: false,
          error: messageOf(error),
          ...(stored && { settings: stored }),
        });
      }
    },
  };
}
