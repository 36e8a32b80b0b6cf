/*
 * Builds the parts of the host's store in the order of their dependencies and joins their handlers
 * into two tables, `handlers` and `tasks`. Parts get one another as arguments; where one is made
 * too early for that, a callback or a listener closes the gap. The database, the clock and the
 * notifications come from the shared `core`. A caller asks `waitsFor` before it runs a method, as
 * some need the key for secrets, and calls `stop` at the end.
 */
import { join } from 'node:path';
import { scratchFolder } from '#node/files';
import type {
  ConfigSyncMethods,
  ExtensionMethods,
  HostMethods,
  MarketMethods,
  McpMethods,
  PluginMethods,
} from '#shared/host';
import { createAppHandlers } from './app/app.ts';
import { createCollaboration } from './collaboration/collaboration.ts';
import { createCollaborationMessages } from './collaboration/messages.ts';
import { createCollaborationOverview } from './collaboration/overview.ts';
import type { Core } from './core.ts';
import { createInbox } from './inbox/notifications.ts';
import { createKeyboardHandlers } from './keyboard/launcher-chord.ts';
import { createMcpServers } from './mcp/servers.ts';
import { createPlans } from './plans/plans.ts';
import { createProposals } from './plans/proposals.ts';
import {
  createPluginSessions,
  createPluginTasks,
  createPluginUsage,
  installedPlugins,
} from './plugins/index.ts';
import { createProjectGroups } from './projects/groups.ts';
import { createProjectHandlers, createProjects } from './projects/projects.ts';
import type { KeyStore } from './providers/key-store.ts';
import { createPluginProviders } from './providers/of-plugins.ts';
import { createProviderStore } from './providers/providers.ts';
import { createSealer } from './providers/sealer.ts';
import { createSecrets } from './providers/secrets.ts';
import { createScheduledTasks } from './scheduled/tasks.ts';
import { createIndexing } from './search/indexing.ts';
import { createSearchHandlers } from './search/search.ts';
import type { AnyHandlers, StoreHandlers, TaskHandlers } from './server/handlers.ts';
import { createCompactions } from './sessions/compactions.ts';
import { createContextHandlers } from './sessions/context.ts';
import { createSessionFactory } from './sessions/create.ts';
import { createFileChanges } from './sessions/file-changes.ts';
import { createForking } from './sessions/fork.ts';
import { createSessionHandlers } from './sessions/handlers.ts';
import { createPromptQueue } from './sessions/queue.ts';
import { createRevisions } from './sessions/revisions.ts';
import { createScratchRemoval, inheritedFolders } from './sessions/scratch.ts';
import { createSentAhead } from './sessions/sent-ahead.ts';
import { createSessions } from './sessions/sessions.ts';
import { createTranscript } from './sessions/transcript.ts';
import { createTurnEnds } from './sessions/turn-ends.ts';
import { createTurnHandlers, createUnansweredNotes } from './sessions/turns.ts';
import { createWindowReader } from './sessions/window.ts';
import { createSettingsStore } from './settings/settings.ts';
import { createSkills } from './skills/skills.ts';
import { createTokenUsageStore } from './statistics/token-usage.ts';
import { createSubagents } from './subagents/subagents.ts';
import { createSync } from './sync/index.ts';
import { createRunnerOf } from './tool-runners.ts';
import { createToolHandlers, type ReviewKeeper, type ToolHandlers } from './tools/index.ts';

/**
 * The methods that belong to `tasks`. `Store` derives the type of `handlers` by leaving these out,
 * so a new host method counts as one of `handlers` until it is named here.
 */
type TaskMethods =
  | keyof ToolHandlers['handlers']
  | 'plans.submit'
  | 'session.fork'
  | keyof PluginMethods
  | keyof MarketMethods
  | keyof ExtensionMethods
  | keyof McpMethods
  | keyof ConfigSyncMethods;
/** They open or seal secrets, and so need the key. */
const OPENING_SECRETS: ReadonlySet<string> = new Set<keyof HostMethods>([
  'secrets.set',
  'secrets.getForRuntime',
  'providers.create',
  'providers.update',
  'providers.getSecret',
  'providers.setSecret',
  'mcp.list',
  'mcp.active',
  'mcp.upsert',
  'mcp.remove',
  'mcp.setEnabled',
  'mcp.setScope',
  'mcp.transfer',
]);
/**
 * The methods of `configSync` are matched by their prefix, so new ones among them wait for the key
 * without being listed.
 */
const needsSecrets = (method: string) =>
  OPENING_SECRETS.has(method) || method.startsWith('configSync.');

/** These only read; all others change files that may be shared. */
const READING = /\.(?:list|active|read|disabledBuiltins)$/;

/** The same handlers, which tell when they have changed something. */
function noticed<Handlers>(handlers: Handlers, tell: () => void): Handlers {
  // Each handler is called without the object it came from, so none of them may rely on `this`.
  // Wrapped, they all return promises, even those that answered at once.
  const entries = Object.entries(handlers as AnyHandlers).map(([method, run]) => [
    method,
    async (params: unknown) => {
      // The wait has to come before `tell`: a handler that fails throws here, and no change is
      // reported.
      const answer = await run(params);
      // "skills.active" passes in silence, while "agents.setBuiltinEnabled" is told. A new method
      // that only reads must fit the pattern, or each call of it counts as a change.
      if (!READING.test(method)) tell();
      return answer;
    },
  ]);
  return Object.fromEntries(entries) as Handlers;
}

/**
 * What the host gets from `createStore`: two tables of methods, together covering `HostMethods`,
 * and the means to wait for the key and to shut down.
 */
export interface Store {
  handlers: StoreHandlers<Exclude<keyof HostMethods, TaskMethods>>;
  tasks: TaskHandlers<TaskMethods>;
  /** A promise that a request has to wait for; nothing for most. */
  waitsFor(method: string): Promise<void> | undefined;
  /** Ends what goes on by itself: the agent's tools and the indexing. */
  stop(): void;
}

export interface StoreOptions {
  keyStore?: KeyStore;
  /** The plugins that come with the application. */
  bundledFolder?: string;
  /** The folder of the user's skills, subagents and servers for all projects. */
  agentsFolder?: string;
  /** The file with the user's instructions for all projects. */
  instructionsFile?: string;
}

/**
 * Puts the parts of the store together, and the agent's tools on top of them. `privateFolders` hold
 * the application's own data, also where a project lies around them.
 */
export function createStore(
  core: Core,
  reviews: ReviewKeeper,
  privateFolders: readonly string[],
  options: StoreOptions = {},
): Store {
  const { dataDir, notify } = core;
  const { keyStore, bundledFolder } = options;
  const { agentsFolder = join(dataDir, 'agents') } = options;

  const settings = createSettingsStore(core);
  // Nothing waits for the key here, so the store is built at once. Those who need it call
  // `opening()` themselves or are held back through `waitsFor`.
  const sealer = createSealer(join(dataDir, 'host-core.key'), keyStore);
  const secrets = createSecrets(core, sealer);
  const providers = createProviderStore(core, { secrets, settings });
  const projects = createProjects(core);
  const groups = createProjectGroups(core);

  // Made before sessions and transcript, which both take it. It goes on by itself until `stop`.
  const indexing = createIndexing(core);
  const sessions = createSessions(core, indexing);
  // Groups exist before sessions do, so they cannot be given them when they are made. This
  // callback connects the two afterwards.
  groups.onNamed(sessions.takeNamesOf);
  const transcript = createTranscript(core, indexing);
  const compactions = createCompactions(core);
  const revisions = createRevisions(core, { sessions, transcript, compactions });
  const queue = createPromptQueue(core, sessions);
  // One factory serves the user's own sessions, scheduled runs, collaboration, forks and plugins,
  // so that a new session is set up in the same way wherever it comes from.
  const createSession = createSessionFactory(core, { sessions, projects, settings });
  // The same object must reach the plans, the turn handlers and the tools: it is told when a turn
  // begins and is asked below for the permission of a running one.
  const proposals = createProposals(core);
  const plans = createPlans(core, { sessions, transcript, proposals });
  const scheduled = createScheduledTasks(core, createSession);
  const inbox = createInbox(core);
  const usage = createTokenUsageStore(core);
  const messages = createCollaborationMessages(core);
  const collaboration = createCollaboration(core, {
    messages,
    sessions,
    transcript,
    createSession,
  });

  const plugins = createPluginTasks(core, {
    settings,
    providers: createPluginProviders(core, secrets),
    bundledFolder,
  });
  // Used in three ways: the tools run through it, sync receives it, and its own methods are spread
  // into `tasks`.
  const servers = createMcpServers(core, secrets, agentsFolder);

  const windows = createWindowReader(transcript, compactions, createTurnEnds(core));

  // The tools come late, as they look into sessions, groups, transcript, plugins and servers. They
  // get functions instead of values for what can change while the application runs.
  const tools = createToolHandlers({
    runnerOf: createRunnerOf({ plugins, servers, opening: () => sealer.opening() }),
    notify,
    reviews,
    draftFolder: join(dataDir, 'drafts'),
    // Read at each call, so a newly chosen shell counts without a restart.
    configuredShell: () => settings.read().defaultCommandShell,
    // Gathers what the tools may know of a session: its folders, its attachments and its
    // permissions. An unknown id gives undefined.
    findSession(sessionId) {
      const session = sessions.find(sessionId);
      if (!session) return undefined;
      const projectPath = session.projectPath ?? undefined;
      // The permission of a running proposal goes before that of the session itself. `otherRoots`
      // leaves out the project's own root: with "/a" and "/b" in the group and "/a" as the
      // project, only "/b" remains.
      return {
        projectPath,
        otherRoots: groups.rootsOf(projectPath ?? '').filter((root) => root !== projectPath),
        scratchPath: scratchFolder(dataDir, sessionId),
        // A function, so the search through the sessions happens only when it is called.
        inheritedFolders: () => inheritedFolders(dataDir, sessions, sessionId),
        attachments: {
          folder: join(dataDir, 'attachments'),
          // All sessions share one attachments folder. A file in it counts as the session's own
          // only if its transcript has that name.
          isOwn: (name) => transcript.hasAttachment(session.number, name),
        },
        skillFolders: [join(agentsFolder, 'skills'), installedPlugins(dataDir)],
        privateFolders,
        mode: session.mode,
        permissionMode: proposals.runningPermission(session.number) ?? session.permissionMode,
      };
    },
    fileChanges: createFileChanges(sessions, transcript),
    noteUnanswered: createUnansweredNotes(core),
  });
  // Needs functions of `tools` and so has to follow it. Its `noticed` is what the wrapped skills,
  // subagents and servers call after a change.
  const sync = createSync(core, {
    settings,
    secrets,
    providers,
    projects,
    groups,
    scheduled,
    servers,
    plugins,
    agentsFolder,
    instructionsFile: options.instructionsFile ?? join(dataDir, 'AGENTS.md'),
    opening: () => sealer.opening(),
    replaceUnchanged: tools.replaceUnchanged,
    proxyVariables: tools.proxyVariables,
    isProxyScripted: tools.isProxyScripted,
  });
  // The parts do not know of one another, so the clean-up after a removed session is tied together
  // here: its collaborations, what the tools remember, its scratch folder, and the news for the
  // clients.
  sessions.onRemoved(({ number }) => collaboration.endAll(number));
  // The tools are also told which session is the heir of the removed one.
  sessions.onRemoved((gone) => tools.forgetSession(gone.id, sessions.heirOf(gone)));
  sessions.onRemoved(createScratchRemoval(core, sessions));
  sessions.onRemoved(({ id }) => core.notify('session.removed', { sessionId: id }));

  // When two parts bring a method of the same name, the later spread silently replaces the
  // earlier, so names have to be unique within each table.
  return {
    handlers: {
      ...createAppHandlers(core, { providers, settings }),
      ...settings.handlers,
      ...secrets.handlers,
      ...providers.handlers,
      ...createProjectHandlers(core, { projects, groups, sessions, scheduled }),
      ...groups.handlers,
      ...createSessionHandlers(core, {
        sessions,
        transcript,
        compactions,
        revisions,
        windows,
        projects,
        plans,
        queue,
        createSession,
        sentAhead: createSentAhead(core),
        forgetPermissions: tools.forgetPermissions,
        permissionModeChosen: tools.permissionModeChosen,
      }),
      ...createContextHandlers(core, { sessions, transcript, compactions }),
      ...createTurnHandlers(core, {
        sessions,
        transcript,
        inbox,
        usage,
        collaboration,
        began: proposals.turnBegan,
        // Stops the tools of this one turn; without a filter, as in `stop` below, it is meant for
        // all of them.
        ended: (turnId) => tools.stop({ turnId }),
        // Collaboration and plans are told which work still goes on. Scheduled runs are dealt with
        // without that list.
        interrupted(goingOn) {
          collaboration.interruptLeft(goingOn);
          plans.interruptLeft(goingOn);
          scheduled.interruptLeft();
        },
      }),
      ...revisions.handlers,
      ...queue.handlers,
      ...createSearchHandlers(core, { sessions, transcript, indexing }),
      ...inbox.handlers,
      ...plans.handlers,
      ...scheduled.handlers,
      ...collaboration.handlers,
      ...createCollaborationOverview({
        sessions,
        messages,
        providers,
        asksUser: tools.asksUser,
      }),
      ...usage.handlers,
      ...createPluginSessions(core, { sessions, transcript, createSession }),
      ...createPluginUsage(core),
      ...createKeyboardHandlers(core),
    },
    tasks: {
      ...tools.handlers,
      ...plans.tasks,
      ...createForking(core, {
        sessions,
        transcript,
        compactions,
        revisions,
        windows,
        createSession,
      }),
      ...plugins,
      ...noticed(createSkills(core, agentsFolder), sync.noticed),
      ...noticed(createSubagents(core, agentsFolder), sync.noticed),
      ...noticed(servers, sync.noticed),
      ...sync.tasks,
    },
    // Undefined lets a request run at once, as with "skills.list". "mcp.list" gets the promise,
    // and so it waits for the key.
    waitsFor: (method) => (needsSecrets(method) ? sealer.opening() : undefined),
    // The database came in with `core`, so closing it is left to the caller.
    stop() {
      sync.stop();
      tools.stop();
      indexing.stop();
    },
  };
}
