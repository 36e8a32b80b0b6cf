import { createStore } from 'zustand';
import { api, translator } from '#renderer/foundation';
import { messageOf } from '#shared/errors';
import type {
  ConfigSyncApproval,
  ConfigSyncConnectionInput,
  ConfigSyncProgress,
  ConfigSyncRemoteMode,
  ConfigSyncRevision,
  ConfigSyncState,
} from '#shared/host';
import type { TextKey } from '#shared/texts';
import { type SyncChoice, withDefaultCategories } from './categories.ts';
import {
  clearConfigSyncDraft,
  draftFromState,
  placeFrom,
  readConfigSyncDraft,
  type SyncPlace,
  writeConfigSyncDraft,
} from './draft.ts';

/** The task that the user has set going and waits for. */
export type ConfigSyncBusy =
  | 'test'
  | 'configure'
  | 'sync'
  | 'unlock'
  | 'disconnect'
  | 'password'
  | 'restore'
  | 'map'
  | 'history';

export interface SyncAnswer {
  textKey: TextKey;
  isGood: boolean;
}

/** The user's edits: the connection, and what is shared through it. */
export interface SyncEdits {
  place: SyncPlace;
  categories: SyncChoice;
  remoteMode: ConfigSyncRemoteMode;
}

/** Never stored on the page's side, and gone with the pane. */
export interface SyncPasswords {
  /** Of the account at the server. */
  appPassword: string;
  /** Of the vault, to make it or to open it. */
  backupPassword: string;
  /** The vault's password as it is, and the one that takes its place. */
  currentPassword: string;
  newPassword: string;
}

const NO_PASSWORDS: SyncPasswords = {
  appPassword: '',
  backupPassword: '',
  currentPassword: '',
  newPassword: '',
};

export interface SyncView extends SyncEdits {
  passwords: SyncPasswords;
  /** Nothing before the first answer. */
  state: ConfigSyncState | undefined;
  isLoading: boolean;
  busy: ConfigSyncBusy | undefined;
  /** How far the run is that the user waits for. */
  progress: ConfigSyncProgress | undefined;
  history: readonly ConfigSyncRevision[];
  /** Why the latest thing that the user asked for has failed. */
  error: string | undefined;
  /** The result of the last task, when it went well. */
  answer: SyncAnswer | undefined;
}

const SYNC_HISTORY_CACHE_MS = 30_000;

/** The state when the pane was left, which shows again at once. */
let cachedSyncState: ConfigSyncState | undefined;
let cachedSyncHistory: { revisions: readonly ConfigSyncRevision[]; readAt: number } | undefined;

function isHistoryFresh(): boolean {
  // An empty list was read before the first run in a vault had ended.
  if (!cachedSyncHistory?.revisions.length) return false;
  const age = Date.now() - cachedSyncHistory.readAt;
  return age >= 0 && age < SYNC_HISTORY_CACHE_MS;
}

const isOpen = (state: ConfigSyncState) => state.configured && !state.locked;

const editsFrom = (draft: ReturnType<typeof readConfigSyncDraft>): SyncEdits => ({
  place: placeFrom(draft),
  categories: withDefaultCategories(draft.categories),
  remoteMode: draft.remoteMode ?? 'strict',
});

function connectionOf(view: SyncView): ConfigSyncConnectionInput {
  const { place, categories, remoteMode, passwords } = view;
  const { appPassword } = passwords;
  return {
    ...place,
    ...(appPassword && { appPassword }),
    deviceLabel: place.deviceLabel || translator.t('settings.configSync.defaultDevice'),
    categories,
    includeSecrets: categories.credentials,
    includeMemory: categories.memory,
    automaticSync: true,
    remoteMode,
  };
}

const TEST_ANSWERS: Record<ConfigSyncRemoteMode, [good: TextKey, bad: TextKey]> = {
  strict: ['settings.configSync.testSuccess', 'settings.configSync.testUnsupported'],
  appendOnly: [
    'settings.configSync.testAppendOnlySuccess',
    'settings.configSync.testAppendOnlyUnsupported',
  ],
};

/**
 * Follows how this device stands with the others, and does what the user asks for. The form follows
 * too, until the user has edited it: then it is theirs until they save it, also in a later pane.
 */
export function createSyncView() {
  const draft = readConfigSyncDraft();
  const view = createStore<SyncView>(() => ({
    ...editsFrom(draft),
    passwords: NO_PASSWORDS,
    state: cachedSyncState,
    isLoading: !cachedSyncState,
    busy: undefined,
    progress: undefined,
    history: cachedSyncHistory?.revisions ?? [],
    error: undefined,
    answer: undefined,
  }));
  const now = view.getState;
  const show = view.setState;

  let isEdited = draft.saved === false;
  let isLeft = false;
  /** Counts of what was read or told: an answer that is older than the latest of them is late. */
  let states = 0;
  let histories = 0;
  let historyUnderWay = 0;

  function apply(state: ConfigSyncState): void {
    states += 1;
    cachedSyncState = state;
    const { error, state: before } = now();
    // A run that succeeds by itself settles the failure of the one before.
    const isSettled = error !== undefined && error === before?.lastError && !state.lastError;
    show({ state, isLoading: false, ...(isSettled && { error: undefined }) });
  }

  function adopt(state: ConfigSyncState): void {
    if (isEdited || !state.configured) return;
    const saved = draftFromState(state);
    show(editsFrom(saved));
    writeConfigSyncDraft(saved);
  }

  async function loadHistory({ isQuiet }: { isQuiet: boolean }): Promise<void> {
    const reading = ++histories;
    historyUnderWay = reading;
    try {
      const revisions = await api.configSyncListHistory();
      if (reading !== histories) return;
      cachedSyncHistory = { revisions, readAt: Date.now() };
      show({ history: revisions });
    } catch (error) {
      if (!isQuiet && reading === histories) show({ error: messageOf(error) });
    } finally {
      if (historyUnderWay === reading) historyUnderWay = 0;
    }
  }

  function clearHistory(): void {
    histories += 1;
    historyUnderWay = 0;
    cachedSyncHistory = undefined;
    show({ history: [] });
  }

  function follow(state: ConfigSyncState): void {
    apply(state);
    adopt(state);
    if (!isOpen(state)) clearHistory();
    else if (!isHistoryFresh() && !historyUnderWay) void loadHistory({ isQuiet: true });
  }

  async function readState(): Promise<void> {
    const reading = ++states;
    const isLate = () => isLeft || reading !== states;
    try {
      const state = await api.configSyncGetState();
      if (!isLate()) follow(state);
    } catch (error) {
      // The failure of the user's own task says more than that the state can't be read either.
      if (!isLate()) show({ isLoading: false, error: now().error ?? messageOf(error) });
    }
  }

  /** Does one thing at a time, and says why it failed. */
  async function run(
    task: ConfigSyncBusy,
    work: () => Promise<unknown>,
    recover?: () => Promise<void>,
  ): Promise<void> {
    if (now().busy) return;
    show({ busy: task, error: undefined, answer: undefined });
    try {
      await work();
    } catch (error) {
      show({ error: messageOf(error) });
      await recover?.();
    } finally {
      show({ busy: undefined, progress: undefined });
    }
  }

  /** As `run`, for what concerns the connection: after a failure, the pane shows what holds now. */
  const connect = (task: ConfigSyncBusy, work: () => Promise<unknown>) =>
    run(task, work, readState);

  const forget = (...names: (keyof SyncPasswords)[]) =>
    show({
      passwords: { ...now().passwords, ...Object.fromEntries(names.map((name) => [name, ''])) },
    });
  const tell = (textKey: TextKey, isGood = true) => show({ answer: { textKey, isGood } });

  async function synchronise(): Promise<void> {
    apply(await api.configSyncSyncNow());
    void loadHistory({ isQuiet: true });
  }

  async function mapFolder(logicalId: string): Promise<void> {
    const { folders } = await api.pickProjectFolders();
    const paths = folders.filter(Boolean);
    const [path] = paths;
    if (path) apply(await api.configSyncMapProject({ logicalId, path, paths }));
  }

  const decideAll = (
    approvals: readonly ConfigSyncApproval[],
    decide: typeof api.configSyncApprove,
  ) =>
    run('sync', async () => {
      for (const { id, digest } of approvals) apply(await decide({ approvalId: id, digest }));
    });

  return {
    view,

    /** Begins to follow. The returned function ends it. */
    start(): () => void {
      isLeft = false;
      const ends = [
        api.onConfigSyncChanged(follow),
        api.onConfigSyncProgress((progress) => {
          if (now().busy === 'sync' || now().busy === 'configure') show({ progress });
        }),
      ];
      void readState();
      return () => {
        isLeft = true;
        histories += 1;
        historyUnderWay = 0;
        for (const end of ends) end();
      };
    },

    type(passwords: Partial<SyncPasswords>): void {
      show({ passwords: { ...now().passwords, ...passwords } });
    },

    edit(edits: Partial<SyncEdits>): void {
      isEdited = true;
      show(edits);
      const { place, categories, remoteMode } = now();
      writeConfigSyncDraft({ ...place, categories, remoteMode, saved: false });
    },

    test: () =>
      connect('test', async () => {
        const { remoteMode } = now();
        const { conditionalWrites, appendOnly } = await api.configSyncTest(connectionOf(now()));
        const isGood = remoteMode === 'strict' ? conditionalWrites : appendOnly;
        tell(TEST_ANSWERS[remoteMode][isGood ? 0 : 1], isGood);
      }),

    configure: () =>
      connect('configure', async () => {
        clearHistory();
        const { backupPassword } = now().passwords;
        const state = await api.configSyncConfigure({ ...connectionOf(now()), backupPassword });
        apply(state);
        isEdited = false;
        adopt(state);
        await synchronise();
        forget('appPassword', 'backupPassword');
        tell('settings.configSync.configured');
      }),

    syncNow: () => connect('sync', synchronise),

    unlock: () =>
      connect('unlock', async () => {
        apply(await api.configSyncUnlock(now().passwords.backupPassword));
        forget('backupPassword');
      }),

    disconnect: () =>
      connect('disconnect', async () => {
        apply(await api.configSyncDisconnect());
        clearConfigSyncDraft();
        clearHistory();
        isEdited = false;
        show({ ...editsFrom({}), passwords: NO_PASSWORDS });
      }),

    changeVaultPassword: () =>
      run('password', async () => {
        const { currentPassword, newPassword } = now().passwords;
        apply(await api.configSyncChangePassword({ currentPassword, newPassword }));
        forget('currentPassword', 'newPassword');
        tell('settings.configSync.passwordChanged');
      }),

    /** Also while something else is under way: that is what ends it. */
    async pause(isPaused: boolean): Promise<void> {
      const pause = async () => apply(await api.configSyncPause(isPaused));
      if (!now().busy) await run('sync', pause);
      else await pause().catch((error) => show({ error: messageOf(error) }));
    },

    /** A project takes effect here with its folder, so that is asked for first. */
    approve: ({ id, digest, mappingKey }: ConfigSyncApproval) =>
      run(mappingKey ? 'map' : 'sync', async () => {
        if (mappingKey) await mapFolder(mappingKey);
        else apply(await api.configSyncApprove({ approvalId: id, digest }));
      }),

    reject: (approval: ConfigSyncApproval) => decideAll([approval], api.configSyncReject),
    keepAll: (deleted: readonly ConfigSyncApproval[]) => decideAll(deleted, api.configSyncReject),
    deleteAll: (deleted: readonly ConfigSyncApproval[]) =>
      decideAll(deleted, api.configSyncApprove),

    mapFolder: (logicalId: string) => run('map', () => mapFolder(logicalId)),

    refreshHistory: () => run('history', () => loadHistory({ isQuiet: false })),

    restore: (revisionId: string) =>
      run('restore', async () => {
        apply(await api.configSyncRestore({ revisionId, acknowledgePropagation: true }));
        await loadHistory({ isQuiet: false });
        tell('settings.configSync.restoreStarted');
      }),
  };
}
