import { createStore } from 'zustand';
import {
  ACCOUNT_CHANGED_EVENT,
  ACCOUNT_SIGNED_OUT_EVENT,
  accountApi,
  announceAccountChanged,
  announceAccountSignedOut,
  isSameData,
  useAppStore,
} from '#renderer/store';
import { type AccountSnapshot, isOpenOrder } from '#shared/account';
import type { AccountResult } from '#shared/ipc';
import { configuredOrders } from './billing.ts';

export interface AccountView {
  /** The account as last read; nothing until the first answer. */
  snapshot: AccountSnapshot | null;
  /** The account is being read for the first time. */
  checking: boolean;
  /** The user has set something going, and waits for it. */
  busy: boolean;
  /** Why something has failed: a text, or the key of one. */
  error: string;
  /** The same, where the account itself could not be read. The snapshot may be older then. */
  readError: string;
}

export type AccountAction<Value> = (api: typeof accountApi) => Promise<AccountResult<Value>>;

/** Does something with the account, and reads it again. Nothing comes of a second one meanwhile. */
export type RunAccountAction = <Value>(action: AccountAction<Value>) => Promise<Value | undefined>;

export interface PlatformAccountOptions {
  /** Looks after orders by itself. Default: yes. */
  pollPayments?: boolean;
}

const SESSION_CODES = ['auth_required', 'session_changed'];
const UNAVAILABLE = 'account.unavailable';

const POLL_MS = 60_000;
const POLL_ORDER_MS = 5_000;

const signedOut = (snapshot: AccountSnapshot): AccountSnapshot => {
  const { subscriptions: _, ...rest } = snapshot;
  return {
    ...rest,
    user: null,
    plans: [],
    groups: [],
    paymentMethods: [],
    payment: null,
    payments: [],
    twoFactorRequired: false,
  };
};

/** A local snapshot knows nothing of the offers: they stay as they were last read. */
function withLocal(shown: AccountSnapshot | null, local: AccountSnapshot): AccountSnapshot {
  if (!shown || shown.user?.id !== local.user?.id) return local;
  const { plans, groups, paymentMethods } = shown;
  const next = { ...shown, ...local, plans, groups, paymentMethods };
  return isSameData(next, shown) ? shown : next;
}

/** Without an account there is no key, so no provider and no model, until others are read. */
function forgetProviders(): void {
  useAppStore.setState(({ settings }) => ({
    providers: [],
    providerModels: {},
    settings: settings && {
      ...settings,
      defaultProviderId: '',
      defaultModelId: '',
      promptEnhancementProviderId: '',
      promptEnhancementModelId: '',
    },
  }));
}

/** The orders whose keys the page knows, as `configuredOrders` has them. */
let knownOrders = '';

/** What the views have set going. It goes on when its view is closed, and another one may open. */
const underWay = new Set<Promise<unknown>>();

/**
 * The account as one view shows it. Each has its own, and they tell one another of changes. Only
 * answers to what was asked last count.
 */
export function createPlatformAccount({ pollPayments = true }: PlatformAccountOptions = {}) {
  const view = createStore<AccountView>()(() => ({
    snapshot: null,
    checking: true,
    busy: false,
    error: '',
    readError: '',
  }));
  const change = view.setState;
  /** Marks the view's own announcements, so that it does not answer them. */
  const marker = {};
  let isStarted = false;
  /** Rises with all that makes answers under way old. */
  let generation = 0;
  let isActing = false;
  /** Why the last action has failed. Shown until the next one, whatever is read meanwhile. */
  let failure = '';
  const showFailure = (error: string) => {
    failure = error;
    change({ error });
  };
  const readWith = (readError = '') => ({ readError, error: readError || failure });

  const startReading = () => {
    const started = generation;
    return () => isStarted && generation === started;
  };

  /** `before` is what was shown when the reading began. */
  const readFull = async (
    isCurrent: () => boolean,
    before: AccountSnapshot | null,
    showsLoadError: boolean,
  ) => {
    const first = await accountApi.snapshot();
    if (!isCurrent()) return;
    if (!first.ok) {
      const isOver = SESSION_CODES.includes(first.code);
      // The session has just ended or changed: what holds now is known by now.
      const second = isOver ? await accountApi.snapshot() : first;
      if (!isCurrent()) return;
      change(second.ok ? { snapshot: second.value, ...readWith() } : readWith(second.message));
      return;
    }
    const { value: snapshot } = first;
    const { readError, error } = readWith(snapshot.loadError);
    change({ snapshot, readError, ...(showsLoadError && { error }) });
    const orders = configuredOrders(snapshot);
    // Another user brings other providers: read them anew.
    const isAnotherUser = before && snapshot.user && before.user?.id !== snapshot.user.id;
    if (isAnotherUser || (orders && orders !== knownOrders)) {
      await useAppStore.getState().refreshProviders();
      if (isCurrent()) knownOrders = orders;
    }
  };

  const load = async ({ showsLoadError = true } = {}) => {
    const isCurrent = startReading();
    const { snapshot: before } = view.getState();
    if (!before) change({ checking: true });
    try {
      const local = await accountApi.snapshot('local');
      if (!isCurrent()) return;
      if (local.ok) change(({ snapshot }) => ({ snapshot: withLocal(snapshot, local.value) }));
      await readFull(isCurrent, before, showsLoadError);
    } catch {
      if (isCurrent()) change(readWith(UNAVAILABLE));
    }
    if (isCurrent()) change({ checking: false });
  };

  const loadAnew = () => {
    generation += 1;
    return load();
  };

  /** One action at a time. */
  const act = async <Value>(action: () => Promise<Value>): Promise<Value | undefined> => {
    if (isActing) return undefined;
    isActing = true;
    generation += 1;
    change({ busy: true });
    showFailure('');
    const acting = action();
    underWay.add(acting);
    try {
      return await acting;
    } catch {
      showFailure(UNAVAILABLE);
      change({ checking: false });
      return undefined;
    } finally {
      underWay.delete(acting);
      isActing = false;
      change({ busy: false });
    }
  };

  const run: RunAccountAction = (action) =>
    act(async () => {
      const isCurrent = startReading();
      const result = await action(accountApi);
      // The others hear of it also when this view was closed meanwhile.
      if (!isStarted) announceAccountChanged(marker);
      if (!isCurrent()) return undefined;
      if (!result.ok) showFailure(result.message);
      await load({ showsLoadError: result.ok });
      announceAccountChanged(marker);
      return result.ok ? result.value : undefined;
    });

  const logout = () =>
    act(async () => {
      const result = await accountApi.logout();
      if (!result.ok) {
        // The user may be signed out all the same, and only the clearing up has failed.
        const local = await accountApi.snapshot('local');
        if (!local.ok || local.value.user) {
          showFailure(result.message);
          return;
        }
      }
      forgetProviders();
      announceAccountSignedOut();
      if (!result.ok) showFailure(result.message);
      await useAppStore.getState().refreshProviders();
    });

  const handleChange = (event: Event) => {
    const isOwn = event instanceof CustomEvent && event.detail === marker;
    if (!isActing && !isOwn) void loadAnew();
  };
  const handleSignedOut = () => {
    generation += 1;
    knownOrders = '';
    failure = '';
    const { snapshot } = view.getState();
    if (snapshot) change({ snapshot: signedOut(snapshot), checking: false, ...readWith() });
    else void load();
  };

  let poll: { of: string; timer: ReturnType<typeof setInterval> } | undefined;
  const stopPoll = () => {
    clearInterval(poll?.timer);
    poll = undefined;
  };
  const followPayments = ({ snapshot }: AccountView) => {
    if (!snapshot?.user) return stopPoll();
    const delay = snapshot.payments.some(isOpenOrder) ? POLL_ORDER_MS : POLL_MS;
    const of = `${snapshot.user.id} ${delay}`;
    if (poll?.of === of) return;
    stopPoll();
    let isReading = false;
    const timer = setInterval(async () => {
      if (isActing || isReading) return;
      isReading = true;
      await load();
      isReading = false;
      if (isStarted) announceAccountChanged(marker);
    }, delay);
    poll = { of, timer };
  };

  /** Reads the account for the first time, once nothing changes it any more. */
  const begin = async () => {
    if (underWay.size > 0) {
      change({ busy: true });
      const over = Promise.allSettled(underWay);
      const local = await accountApi.snapshot('local').catch(() => undefined);
      // Nobody is asked for a name and a password who has just given them.
      if (isStarted && local?.ok && local.value.user) change({ snapshot: local.value });
      await over;
      change({ busy: isActing });
    }
    if (isStarted) await load();
  };

  return {
    view,
    run,
    logout,
    refresh: () => run(async () => ({ ok: true, value: undefined })),
    clearError: () => showFailure(''),
    /** Reads the account, and keeps it current until the returned function is called. */
    start() {
      isStarted = true;
      window.addEventListener(ACCOUNT_CHANGED_EVENT, handleChange);
      window.addEventListener('focus', handleChange);
      window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, handleSignedOut);
      const unfollow = pollPayments ? view.subscribe(followPayments) : undefined;
      void begin();
      return () => {
        isStarted = false;
        generation += 1;
        window.removeEventListener(ACCOUNT_CHANGED_EVENT, handleChange);
        window.removeEventListener('focus', handleChange);
        window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, handleSignedOut);
        unfollow?.();
        stopPoll();
      };
    },
  };
}
