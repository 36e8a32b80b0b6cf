/*
 * Fills the store for the first screen. A start notes the current state, requests the settings
 * separately, reads the rest in parallel and merges it in a single `store.set`; then it reads the
 * plugin views and picks a plan's session or a draft to show. Events and the user can change the
 * store during every wait, so the merge compares with the noted state, or with plan generations,
 * and lets later changes stand. A run counter stops an overtaken run before the merge and before
 * the choice of screen.
 */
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
import type { SessionRuntime } from '../session-runtime.ts';
import { saveSidebarPreferences } from '../sidebar/preferences.ts';
import { projectFromPath } from '../sidebar/projects.ts';
import { recordRecentProject } from '../sidebar/recent-projects.ts';
import type { AppState, BySession, SessionRow } from '../state.ts';
import type { StoreAccess } from '../store-access.ts';
import { unlessChanged } from '../unless-changed.ts';
import type { BootstrapActions } from './bootstrap-actions.ts';

const NOTIFICATION_LIMIT = 200;

/** Everything that the first screen shows beside the sessions, at one moment. */
async function readSnapshot() {
  // One rejected request fails the whole snapshot, and with it the start. Only the plugins may be
  // unsupported, in which case an empty list takes their place.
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
  // With 11 here and 12 there the text reads "UI 11 vs app 12". The rest of the snapshot is stored
  // all the same.
  return {
    error: `Protocol mismatch: UI ${PROTOCOL_VERSION} vs app ${protocolVersion}`,
    errorCode: ErrorCodes.PROTOCOL_MISMATCH,
  };
}

const planningStatesOf = (sessions: readonly SessionRow[]) =>
  Object.fromEntries(sessions.map(({ id, mode }) => [id, planningStateForMode(mode)]));

/** Where planning stands by what was read; sessions that `isNewer` names stay as they are. */
function planning(
  now: AppState,
  plans: readonly PlanProposal[],
  isNewer: (sessionId: string) => boolean,
): Pick<AppState, 'planningStates' | 'pendingPlans' | 'planCheckpoints'> {
  // What was read about a session is dropped entirely if word of it came after the reading began,
  // even when that word was that no plan waits any more.
  const read = plans.filter(({ sessionId }) => !isNewer(sessionId));
  const pending = read.filter(isPendingProposal).map((plan) => [plan.sessionId, plan] as const);
  // Unlike `pending`, this takes a session's latest proposal whatever its status.
  const checkpoints = [...new Set(read.map(({ sessionId }) => sessionId))].flatMap((id) => {
    const latest = latestProposalOf(read, id);
    return latest ? [[id, latest] as const] : [];
  });
  // Entries the store holds for sessions with newer word. They are spread last below and so win
  // over what was read.
  const newer = <Known>(known: BySession<Known>) =>
    Object.entries(known).filter(([id]) => isNewer(id));
  // Later entries override earlier ones. A session in plan mode begins as `planning`, becomes
  // `awaiting_approval` if a pending plan was read, and ends as `inactive` if that was told
  // meanwhile.
  return {
    pendingPlans: Object.fromEntries([...pending, ...newer(now.pendingPlans)]),
    planCheckpoints: Object.fromEntries([...checkpoints, ...newer(now.planCheckpoints)]),
    planningStates: {
      ...planningStatesOf(now.sessions),
      ...Object.fromEntries(pending.map(([id]) => [id, 'awaiting_approval'])),
      ...Object.fromEntries(newer(now.planningStates)),
    },
  };
}

function projects(
  { projectMeta, openProjectPaths: known }: AppState,
  active: Snapshot['workspace'],
): Pick<AppState, 'workspace' | 'activeProjectPath' | 'openProjectPaths' | 'openProjects'> {
  const workspace = active && withProjectDisplayName(active, projectMeta);
  // Without an active workspace the known paths stay as they are. With `/work/` active and none
  // known, the result is `['/work/']`.
  const openProjectPaths = workspace ? promoteProjectPath(known, workspace.path) : known;
  // These rows are made from the path alone; the active one is then put in from the workspace that
  // was read, which also has its branch.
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
  runtime: SessionRuntime;
}

export function createBootstrap({ store, runtime }: BootstrapOptions): BootstrapActions {
  let latestRun = 0;

  const rememberProjects = () => {
    const state = store.get();
    // Comes before the workspace check, so preferences are saved also when no project is active.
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
    const { pendingPlans } = store.get();
    // Compared by identity: a plan that was settled or replaced since the merge is no longer the
    // stored object, and is not opened.
    const waiting = plans.filter((plan) => pendingPlans[plan.sessionId] === plan);
    // Documents are opened for all waiting plans, even if the user is elsewhere; only the change
    // of screen is left out then.
    for (const plan of waiting) openPlanArtifact(plan, store.get());
    rememberProjects();
    if (isElsewhere) return;
    const [first] = waiting;
    if (first) {
      await store.get().selectSession(first.sessionId);
      return;
    }
    showDraft(runtime.transcripts, (state) => ({
      ...withNavEntry(state, { page: 'chat' }),
      draftConfiguration: null,
    }));
  };

  const listSessions = async () => {
    await store.get().refreshSessions();
    // Known states are spread last, so listing only fills gaps: a session that is
    // `awaiting_approval` does not fall back to `planning`.
    store.set(({ sessions, planningStates }) => ({
      planningStates: { ...planningStatesOf(sessions), ...planningStates },
    }));
  };

  const run = async (
    isCurrent: () => boolean,
    before: AppState,
    stored: Promise<AppSettings | null>,
  ) => {
    // Taken before the plans are requested, so that a plan change told during the reading gets a
    // higher generation and counts as newer.
    const planGeneration = runtime.latestPlanSyncGeneration();
    const isPlanNewer = (sessionId: string) =>
      runtime.planSyncGeneration(sessionId) > planGeneration;
    const [settings, snapshot] = await Promise.all([stored, readSnapshot(), restoreDrafts()]);
    // Needs the providers from the snapshot, so it cannot join the parallel reads.
    const providerModels = await readKnownModels(snapshot.providers);
    const { version, healthOk, providers, onboarding, plugins, inbox, plans } = snapshot;
    // Thousands of sessions would hold up all else, so they are asked for last. One can begin to
    // write without them, unless one of them is to be shown first.
    const isListFirst = plans.some(isPendingProposal);
    if (isListFirst) await listSessions();
    if (!isCurrent()) return;
    // Everything goes in with one update, so nobody sees `ready` beside half of the data.
    // Providers, workspace and notifications are replaced only if they are still the objects noted
    // in `before`; a change made during the reading stays.
    store.set((state) => ({
      ready: true,
      ...versionError(version),
      version,
      healthOk,
      areSessionsPending: !isListFirst && state.sessions.length === 0,
      ...unlessChanged({ settings, onboarding, plugins }, before, state),
      ...(state.providers === before.providers && { providers, providerModels }),
      ...(state.workspace === before.workspace && projects(state, snapshot.workspace)),
      ...planning(state, plans, isPlanNewer),
      // A notification that has arrived meanwhile is newer than the list, which is then read anew.
      ...(state.notifications === before.notifications && {
        notifications: inbox.notifications,
        unreadNotificationCount: inbox.unreadCount,
        sessionOutcomes: latestSessionOutcomes(inbox.notifications),
      }),
    }));
    store.get().resumeDeletions();
    // Differs when the merge kept notifications that arrived meanwhile. The new reading is not
    // waited for, and its failure does not fail the start.
    if (store.get().notifications !== inbox.notifications) {
      void store
        .get()
        .refreshNotifications()
        .catch(() => {});
    }
    const listing = isListFirst ? undefined : listSessions();
    // Told below, when it is waited for; the run may end before.
    listing?.catch(() => {});
    // Noted after the merge, so only moves made while the plugin views load count as going
    // elsewhere. `selectingSessionId` catches a selection that is still under way.
    const begun = store.get();
    await store.get().refreshPluginViews();
    const now = store.get();
    const isElsewhere =
      now.page !== begun.page ||
      now.activeSessionId !== begun.activeSessionId ||
      now.selectingSessionId !== begun.selectingSessionId;
    if (isCurrent()) await showFirst(plans, isElsewhere);
    // A failed list surfaces here and reaches the catch in `bootstrap`, although the page has been
    // ready for a while.
    await listing;
  };

  return {
    async bootstrap() {
      latestRun += 1;
      const thisRun = latestRun;
      const isCurrent = () => latestRun === thisRun;
      // Noted before the first request; taken later, it would hide changes made in between and let
      // older answers overwrite them.
      const before = store.get();
      // Requested outside of `run`, so that the catch can await the same answer after another
      // request has failed.
      const stored = api.getSettings();
      try {
        await run(isCurrent, before, stored);
      } catch (error) {
        // The language and the look of the page are worth having also then.
        const settings = await stored.catch(() => null);
        // An overtaken run fails silently, or its error would cover the result of the newer one.
        if (!isCurrent()) return;
        store.set((state) => ({
          ready: true,
          healthOk: false,
          areSessionsPending: false,
          error: messageOf(error),
          ...(settings && unlessChanged({ settings }, before, state)),
        }));
      }
    },
  };
}
