/*
 * Puts the parts of configuration sync together and offers them as request handlers. Each category
 * gets an adapter that reads and writes its things; the ledger takes up their changes and the
 * settler puts records in force, both over the same `things` table and the same source of change
 * numbers. The engine drives these two and the connection to the vault, while requests pass a
 * schema and mostly end in an engine call that is answered with the engine's state. Some adapters
 * refer to the ledger or the vault before these are built, so such callbacks must not run until
 * the setup has got that far.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { MAX_SKILL_DOCUMENT_BYTES } from '#shared/catalogues';
import { MAX_SUBAGENT_DOCUMENT_BYTES } from '#shared/documents';
import type { ConfigSyncMethods, ConfigSyncState, McpMethods } from '#shared/host';
import { SUBAGENT_DEFAULT_TOOLS } from '#shared/subagents';
import type { Core } from '../core.ts';
import { createChoices } from '../items/choices.ts';
import { createDocuments } from '../items/documents.ts';
import type { ProjectGroups } from '../projects/groups.ts';
import type { Projects } from '../projects/projects.ts';
import type { ProviderStore } from '../providers/providers.ts';
import type { Secrets } from '../providers/secrets.ts';
import type { ScheduledTasks } from '../scheduled/tasks.ts';
import { accept, type TaskHandlers } from '../server/handlers.ts';
import type { ReplaceUnchanged } from '../tools/files/replace.ts';
import { CATEGORIES } from './categories.ts';
import { Connection } from './connection.ts';
import { SyncEngine } from './engine.ts';
import { Ledger } from './ledger.ts';
import { createMemory } from './memory.ts';
import { createWays, type WaysOptions } from './network.ts';
import { noticeChanges } from './noticing.ts';
import { Settler } from './settler.ts';
import { applicationThings } from './things/application.ts';
import { automationThings } from './things/automation.ts';
import { credentialThings } from './things/credentials.ts';
import { documentThings } from './things/documents.ts';
import { instructionThings } from './things/instructions.ts';
import { createKeptSecrets } from './things/kept-secrets.ts';
import { memoryThings } from './things/memory.ts';
import { type PluginRequests, pluginThings } from './things/plugins.ts';
import { createProjectIds, projectThings } from './things/projects.ts';
import { providerThings } from './things/providers.ts';
import { serverThings } from './things/servers.ts';
import type { AllThings } from './things/things.ts';
import { randomName } from './vault/names.ts';

/**
 * Extends the options of the network ways, so that the one object can be handed on whole to them
 * as well as to the provider and credential adapters.
 */
export interface SyncOptions extends WaysOptions {
  secrets: Secrets;
  providers: ProviderStore;
  projects: Projects;
  groups: ProjectGroups;
  scheduled: ScheduledTasks;
  servers: TaskHandlers<keyof McpMethods>;
  plugins: PluginRequests;
  /** The folder of the user's skills and subagents for all projects. */
  agentsFolder: string;
  /** The file with the user's instructions for all projects. */
  instructionsFile: string;
  replaceUnchanged: ReplaceUnchanged;
  opening(): Promise<void> | undefined;
}

export interface Sync {
  tasks: TaskHandlers<keyof ConfigSyncMethods>;
  /** Something outside the store may have been changed by the user. */
  noticed(): void;
  stop(): void;
}

/**
 * Used as it stands for testing a connection; configuring adds the backup password to it. A
 * request that leaves out `automaticSync` counts as having it on.
 */
const connection = z.object({
  endpoint: z.string().max(2048),
  username: z.string().max(2048),
  appPassword: z.string().max(2048).optional(),
  directory: z.string().max(2048),
  deviceLabel: z.string().max(2048),
  categories: z.record(z.enum(CATEGORIES), z.boolean()),
  includeSecrets: z.boolean(),
  includeMemory: z.boolean(),
  automaticSync: z.boolean().default(true),
  remoteMode: z.enum(['strict', 'appendOnly']),
});
/**
 * Approving and rejecting take the same input, so the choice lies in the name of the called method
 * alone.
 */
const decision = z.object({ approvalId: z.string(), digest: z.string() });
/**
 * Limits the length only upwards: an empty or very short password gets past this schema and
 * reaches the engine.
 */
const password = z.string().max(2048);

/** Keeps the user's configuration equal on several devices, through a folder that all of them reach. */
export function createSync(core: Core, options: SyncOptions): Sync {
  const { database } = core;
  const { secrets, groups, servers, agentsFolder, replaceUnchanged } = options;
  // The adapters and the engine have to share this one instance, so that they agree on which
  // project an id means.
  const ids = createProjectIds(core, options);
  const memory = createMemory(database);
  const kept = createKeptSecrets(core, secrets);

  // Gives what skills and subagents have in common. For 'skill' the folder is `skills` within
  // `agentsFolder`, with SKILL.md as the name in it; for 'subagent' it is `subagents`, with no
  // such name.
  const documentsOf = (kind: 'skill' | 'subagent') => {
    const nameInFolder = kind === 'skill' ? 'SKILL.md' : undefined;
    const folder = {
      folder: `${kind}s`,
      ending: '.md',
      ...(nameInFolder && { nameInFolder }),
    } as const;
    return {
      documents: createDocuments(folder, agentsFolder),
      choices: createChoices(core, kind),
      folder: join(agentsFolder, `${kind}s`),
      ids,
      nameInFolder,
      replaceUnchanged,
    };
  };
  // The keys are the categories by which the ledger finds the adapter for a record. `ledger` is a
  // constant declared further down, so it may only be named inside a function here: reading it
  // while this table is built would throw.
  const things: AllThings = {
    application: applicationThings(database),
    projects: projectThings(ids, groups, (id) => ledger.rescope(id)),
    providers: providerThings(core, { ...options, kept }),
    plugins: pluginThings(options.plugins),
    mcp: serverThings({
      handlers: servers,
      ids,
      secrets,
      kept,
      choices: createChoices(core, 'server'),
      folder: join(agentsFolder, 'servers'),
    }),
    skills: documentThings({
      ...documentsOf('skill'),
      prefix: 'skill:',
      toolsField: 'allowed-tools',
      usualTools: [],
      maxBytes: MAX_SKILL_DOCUMENT_BYTES,
    }),
    subagents: documentThings({
      ...documentsOf('subagent'),
      prefix: 'agent:',
      toolsField: 'tools',
      usualTools: SUBAGENT_DEFAULT_TOOLS,
      maxBytes: MAX_SUBAGENT_DOCUMENT_BYTES,
    }),
    instructions: instructionThings(core, {
      ids,
      groups,
      file: options.instructionsFile,
      replaceUnchanged,
    }),
    memory: memoryThings(core, ids),
    automation: automationThings(options.scheduled, ids),
    credentials: credentialThings({
      ...options,
      serverFolder: join(agentsFolder, 'servers'),
      // Asks for the key at each call instead of holding it, and `vault` does not exist yet when
      // this adapter is made.
      key: () => vault.requireKey(),
    }),
  };

  // A new name for each run keeps the changes of a copied or restored device apart.
  let run = randomName(10);
  // Counts the changes within one run: the first is [run, 1], the next [run, 2].
  let count = 0;
  // Milliseconds to add to this device's clock. The last measured value is stored, so a new start
  // reckons with it before anything is measured again; without one it is 0.
  let clockAhead = memory.get('clockAhead') ?? 0;
  const changes = {
    next: () => [run, ++count] as const,
    // The ledger calls this when it forgets all histories. Name and count have to change together:
    // starting again at 1 under the old name would give out pairs that were already used.
    begin() {
      run = randomName(10);
      count = 0;
    },
    // Reads the offset at each call, so a new measurement counts at once. With a clock at
    // 1,000,000 and an offset of -5,000 this gives 995,000; a result below zero becomes 0.
    now: () => Math.max(0, core.now().getTime() + clockAhead),
  };
  // Its constructor already reads the stored rows and marks every known record as unsettled.
  const ledger = new Ledger({ database, things, changes });
  const settler = new Settler({ database, ledger, things, changes });
  const ways = createWays({ ...options, notify: core.notify });
  const vault = new Connection({ ways, secrets, memory, ledger });
  const engine = new SyncEngine({
    notify: core.notify,
    now: core.now,
    opening: options.opening,
    // Keeps the offset in whole milliseconds, both for the running `changes.now` and for the next
    // start.
    onClock(aheadMs) {
      clockAhead = Math.round(aheadMs);
      memory.set('clockAhead', clockAhead);
    },
    connection: vault,
    ledger,
    settler,
    memory,
    ids,
  });
  // `noticed` is handed over here and returned below without its engine, so it has to work without
  // being called on it.
  noticeChanges(database, engine.noticed);

  // The work has already begun when it is passed in. The state is read only once it has ended, so
  // the answer shows its result; if the work fails, the caller gets that error and no state.
  const after = async (work: Promise<void> | void): Promise<ConfigSyncState> => {
    await work;
    return engine.state();
  };

  // Restoring needs `acknowledgePropagation` to be exactly true, otherwise the schema turns the
  // request down before the engine is reached.
  return {
    noticed: engine.noticed,
    stop: () => engine.stop(),
    tasks: {
      'configSync.getState': () => engine.state(),
      'configSync.configure': accept(
        connection.extend({ backupPassword: password.default('') }),
        ({ backupPassword, ...given }) => after(engine.configure(given, backupPassword)),
      ),
      'configSync.proxyFound': accept(
        z.object({ lookupId: z.string(), proxy: z.string().optional() }),
        ({ lookupId, proxy }) => ways.found(lookupId, proxy),
      ),
      'configSync.test': accept(connection, (given) => vault.test(given)),
      'configSync.syncNow': () => after(engine.syncNow()),
      'configSync.pause': accept(z.object({ paused: z.boolean() }), ({ paused }) =>
        after(engine.pause(paused)),
      ),
      'configSync.unlock': accept(z.object({ backupPassword: password }), (given) =>
        after(engine.unlock(given.backupPassword)),
      ),
      'configSync.approve': accept(decision, ({ approvalId, digest }) =>
        after(engine.decide(approvalId, digest, 'approve')),
      ),
      'configSync.reject': accept(decision, ({ approvalId, digest }) =>
        after(engine.decide(approvalId, digest, 'reject')),
      ),
      'configSync.mapProject': accept(
        z.object({
          logicalId: z.string(),
          path: z.string().optional(),
          paths: z.array(z.string()).optional(),
        }),
        (mapping) => after(engine.mapProject(mapping)),
      ),
      'configSync.listHistory': () => engine.history(),
      'configSync.restore': accept(
        z.object({ revisionId: z.string(), acknowledgePropagation: z.literal(true) }),
        ({ revisionId }) => after(engine.restore(revisionId)),
      ),
      'configSync.changePassword': accept(
        z.object({ currentPassword: password, newPassword: password }),
        ({ currentPassword, newPassword }) =>
          after(engine.changePassword(currentPassword, newPassword)),
      ),
      'configSync.disconnect': () => after(engine.disconnect()),
    },
  };
}
