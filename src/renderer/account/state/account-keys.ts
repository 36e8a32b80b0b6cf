import { createStore } from 'zustand';
import { accountApi, accountEpoch, announceAccountChanged, useAppStore } from '#renderer/store';
import type { AccountKeyPage, KeyRouting } from '#shared/account';
import type { SubscribedClaim } from './claim.ts';
import { activateFirstUsableKey } from './key-pages.ts';

export interface AccountKeysState {
  /** The page that is shown. It stays until the next one has come. */
  data: AccountKeyPage | null;
  busy: boolean;
  /** The code of what went wrong. */
  error: string;
  notice: '' | 'created' | 'renamed' | 'groupUpdated' | 'deleted' | 'copied' | 'activated';
  /** The one key that can be read. */
  revealed: { id: number; key: string } | null;
}

/** The changes that a view can make to keys. */
export interface KeyActions {
  create(name: string, routing: KeyRouting | undefined): Promise<true | undefined>;
  /** Makes a key with the usual settings, and has the agent work with it. */
  createAndUse(name: string): Promise<void>;
  rename(id: number, name: string): Promise<true | undefined>;
  changeGroup(id: number, routing: KeyRouting | undefined): Promise<true | undefined>;
  remove(id: number): Promise<true | undefined>;
  reveal(id: number): Promise<void>;
  hide(): void;
  copy(id: number): Promise<void>;
  /** Has the agent work with it. */
  use(id: number): Promise<void>;
}

const REVEALED_MS = 30_000;

export const needsSignIn = (error: string) =>
  error === 'auth_required' || error === 'session_changed';

type Failure = { ok: false; code: string };

/**
 * One list of the user's API keys, a page at a time. While something is under way, nothing else
 * begins; what comes of it after the end of the list, or after a sign-out, changes nothing.
 */
export function createAccountKeys(autoSelect?: SubscribedClaim) {
  const view = createStore<AccountKeysState>()(() => ({
    data: null,
    busy: false,
    error: '',
    notice: '',
    revealed: null,
  }));
  const change = view.setState;
  /** Changes at each start and end, so that late answers are told apart. */
  let life = {};
  let isActive = false;
  let isBusy = false;
  let hiding: ReturnType<typeof setTimeout> | undefined;

  const hide = () => {
    clearTimeout(hiding);
    change({ revealed: null });
  };

  /** Does one thing. `isCurrent` tells whether its outcome still counts. */
  const work = async <Value>(
    task: (isCurrent: () => boolean) => Promise<Value>,
  ): Promise<Value | undefined> => {
    if (!isActive || isBusy) return undefined;
    isBusy = true;
    const [started, epoch] = [life, accountEpoch()];
    const isOurs = () => isActive && life === started;
    hide();
    change({ busy: true, error: '', notice: '' });
    try {
      return await task(() => isOurs() && accountEpoch() === epoch);
    } catch {
      if (isOurs()) change({ error: 'account_error' });
      return undefined;
    } finally {
      if (isOurs()) {
        isBusy = false;
        change({ busy: false });
      }
    }
  };

  const fail = ({ code }: Failure) =>
    change({ error: code, ...(needsSignIn(code) && { data: null }) });

  /** Reads a page again after something was done to it. */
  const reload = async (page: number, isCurrent: () => boolean) => {
    const listed = await accountApi.listKeys(page).catch(
      (): Failure => ({
        ok: false,
        code: 'account_error',
      }),
    );
    if (!isCurrent()) return;
    change(listed.ok ? { data: listed.value } : { data: null, error: listed.code });
  };

  const announceActivation = async (isCurrent: () => boolean) => {
    await useAppStore.getState().refreshProviders();
    if (!isCurrent()) return;
    announceAccountChanged();
    change({ notice: 'activated' });
  };

  const load = (page = 1) =>
    work(async (isCurrent) => {
      const listed = await accountApi.listKeys(page);
      if (!isCurrent()) return;
      if (!listed.ok) return change({ data: null, error: listed.code });
      const { value: data } = listed;
      if (autoSelect?.userId !== data.userId || !autoSelect.claim()) return change({ data });
      const chosen = await activateFirstUsableKey(accountApi, data, isCurrent);
      if (!isCurrent()) return;
      if (!chosen.ok) return change({ data, error: chosen.code });
      change({ data: chosen.value.page });
      if (chosen.value.activated) await announceActivation(isCurrent);
    });

  /** Changes the list, which then begins with its first page. */
  const edit = (
    notice: AccountKeysState['notice'],
    action: () => Promise<{ ok: true } | Failure>,
  ) =>
    work(async (isCurrent) => {
      const result = await action();
      if (!isCurrent()) return undefined;
      if (!result.ok) {
        fail(result);
        return undefined;
      }
      change({ notice });
      await reload(1, isCurrent);
      return isCurrent() || undefined;
    }) as Promise<true | undefined>;

  const actions: KeyActions = {
    create: (name, routing) => edit('created', () => accountApi.createKey(name, routing)),
    async createAndUse(name) {
      if (!(await actions.create(name, undefined))) return;
      const key = view.getState().data?.items.find(({ usable }) => usable);
      if (key) await actions.use(key.id);
    },
    rename: (id, name) => edit('renamed', () => accountApi.renameKey(id, name)),
    changeGroup: (id, routing) =>
      edit('groupUpdated', async () =>
        routing ? accountApi.setKeyGroup(id, routing) : { ok: false, code: 'invalid_key_group' },
      ),
    remove: (id) => edit('deleted', () => accountApi.deleteKey(id)),

    async reveal(id) {
      await work(async (isCurrent) => {
        const result = await accountApi.revealKey(id);
        if (!isCurrent()) return;
        if (!result.ok) return fail(result);
        change({ revealed: { id, key: result.value } });
        hiding = setTimeout(hide, REVEALED_MS);
      });
    },
    hide,

    async copy(id) {
      await work(async (isCurrent) => {
        const result = await accountApi.copyKey(id);
        if (!isCurrent()) return;
        if (!result.ok) return fail(result);
        change({ notice: 'copied' });
      });
    },

    async use(id) {
      await work(async (isCurrent) => {
        const result = await accountApi.useKey(id);
        if (!isCurrent()) return;
        if (!result.ok) return fail(result);
        await announceActivation(isCurrent);
        if (isCurrent()) await reload(view.getState().data?.page ?? 1, isCurrent);
      });
    },
  };

  return {
    ...actions,
    view,
    load,
    /** Lists the first page. The returned function ends the list, and forgets what it held. */
    start() {
      life = {};
      isActive = true;
      isBusy = false;
      void load();
      return () => {
        isActive = false;
        hide();
        change({ data: null, busy: false });
      };
    },
  };
}
