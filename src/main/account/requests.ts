/*
 * Answers the page's account requests by running an operation on the account's runtime and
 * wrapping its outcome as a result with `ok`. Every operation passes through `answerAtOnce`, which
 * checks the sender, waits for the runtime and hands failures to `fail`. Through `answer` the
 * whole operation also goes into `runtime.run`, to keep it apart from other changes. Checkout and
 * reopening put only their order into `run` and open the payment window outside it.
 */
import type { IpcRegistrar, RequestHandlerWithSender } from '#main/core';
import type { Logger } from '#main/log';
import type { AccountPayment } from '#shared/account';
import { messageOf } from '#shared/errors';
import type { AccountRequests, AccountResult, RequestArgs } from '#shared/ipc';
import type { Account } from './account.ts';
import { AccountError } from './error.ts';
import { registerPlatformNoticeIpc } from './notice-requests.ts';
import type { AccountRuntime } from './runtime.ts';
import { KEY_STORE_CLOSED } from './vault/vault.ts';

export interface AccountIpcOptions {
  registrar: Pick<IpcRegistrar, 'handleWithEvent' | 'assertMainWindowSender'>;
  account: Account;
  logger: Pick<Logger, 'app'>;
}

/**
 * The excluded requests can't be passed to `answer` or `answerAtOnce`: the compiler refuses their
 * keys.
 */
type AccountKey = Exclude<
  keyof AccountRequests,
  'platformNotice' | 'platformNoticePresented' | 'reportingStatus'
>;
type ValueOf<Key extends AccountKey> =
  ReturnType<AccountRequests[Key]> extends AccountResult<infer Value> ? Value : never;
type Operation<Key extends AccountKey> = (
  runtime: AccountRuntime,
  ...args: RequestArgs<Key>
) => Promise<ValueOf<Key>>;

/**
 * Takes the place of the message in a failed key request. The `code` still tells the failures
 * apart.
 */
const KEYS_FAILED = 'accountKeys.failed';

/**
 * Answers the requests about the account, to the main window alone. What goes wrong is an answer,
 * too. What the page sends is checked where it is used.
 */
export function registerAccountIpc({ registrar, account, logger }: AccountIpcOptions): void {
  const { paymentWindow } = account;
  registerPlatformNoticeIpc(registrar);

  function fail(error: unknown, message?: string) {
    // There is nothing to pay for then.
    if (!account.isSignedIn()) paymentWindow.close();
    const isKnown = error instanceof AccountError;
    // Only unexpected errors are logged. The page gets `account_error` for them, not their text.
    if (!isKnown) {
      const data = messageOf(error);
      logger.app('runtime', 'warn', 'an account request failed', { data });
    }
    const code = isKnown ? error.code : 'account_error';
    // A closed key store gets a message made from its code, and another `AccountError` its own. An
    // unknown error, or one without text, ends as `account.unavailable`.
    const reason = code === KEY_STORE_CLOSED ? `errors.${code}` : isKnown && error.message;
    return { ok: false as const, code, message: message ?? (reason || 'account.unavailable') };
  }

  /** `message` takes the place of whatever a failure says. */
  function answerAtOnce<Key extends AccountKey>(
    key: Key,
    operation: Operation<Key>,
    message?: string,
  ): void {
    const handler = async (sender: never, ...given: RequestArgs<Key>) => {
      // Stands before the `try`, so a refused sender makes the call reject instead of getting a
      // result.
      registrar.assertMainWindowSender(sender);
      // Arguments that a page leaves out before another one arrive as null.
      const args = given.map((argument) => argument ?? undefined) as RequestArgs<Key>;
      try {
        // The runtime is awaited inside the `try`, so a failure to get it becomes an answer as
        // well.
        return { ok: true, value: await operation(await account.runtime(), ...args) };
      } catch (error) {
        return fail(error, message);
      }
    };
    registrar.handleWithEvent(key, handler as unknown as RequestHandlerWithSender<Key>);
  }

  /** The same for what must not run beside other changes of the account. */
  function answer<Key extends AccountKey>(
    key: Key,
    operation: Operation<Key>,
    message?: string,
  ): void {
    const inTurn: Operation<Key> = (runtime, ...args) =>
      runtime.run(() => operation(runtime, ...args));
    answerAtOnce(key, inTurn, message);
  }

  // Does not go through `run`, so a change in progress doesn't hold up the reading here.
  answerAtOnce('accountSnapshot', async ({ service }, scope) => {
    if (scope === undefined) return service.overview();
    return scope === 'access' ? service.access() : service.snapshot(scope);
  });
  answer('accountLogin', async ({ auth, service }, form) => {
    // Comes before the login, so the window is closed even if the login then fails.
    paymentWindow.close();
    await auth.login(form);
    return service.snapshot();
  });
  answer('accountVerifyTwoFactor', async ({ auth, service }, form) => {
    await auth.verifyTwoFactor(form);
    return service.snapshot();
  });
  answer('accountVerifyEmail', ({ auth }, form) => auth.verifyEmail(form));
  answer('accountRegister', ({ auth }, form) => auth.register(form));
  answer('accountLegal', ({ auth }, policy) => auth.legal(policy));
  answerAtOnce('accountLogout', () => account.signOut());

  // Shared by all checkout calls. Nothing is awaited between the test and the setting, so two
  // calls can't both get through.
  let isOrdering = false;
  answerAtOnce('accountCheckout', async ({ billing, http, run }, input) => {
    // A second click would wait its turn otherwise, and then order a second time.
    if (isOrdering) throw new AccountError('checkout_busy', 'Checkout is already being created');
    isOrdering = true;
    // Read before the first wait and compared after each one. If it was 4 at the click and is 5
    // once the order is made, the check stands before the window opens for that order.
    const { epoch } = http;
    try {
      const order = await run(() => billing.checkout(input));
      http.assertEpoch(epoch);
      // The order is stored, so prompts and others need not wait for a payment page to load.
      await paymentWindow.open(order);
      http.assertEpoch(epoch);
      // Looked up again by id, since the payment may have changed while the window was opening.
      return billing.payments().find(({ id }) => id === order.id) as AccountPayment;
    } finally {
      // Runs after a failure too. Otherwise every later checkout would be refused as busy.
      isOrdering = false;
    }
  });
  answerAtOnce('accountReopenPayment', async ({ billing, http, run }, orderId) => {
    const { epoch } = http;
    // As in checkout, only the order takes a turn, and the epoch is compared before the window
    // opens.
    const order = await run(() => billing.reopen(orderId));
    http.assertEpoch(epoch);
    await paymentWindow.open(order);
  });

  answer('accountKeyGroups', ({ keys }, id) => keys.groups(id), KEYS_FAILED);
  answer(
    'accountListKeys',
    async ({ keys, refreshSelection }, page) => {
      // Runs before the list and in the same turn, so no other change made through `run` comes
      // between them.
      await refreshSelection();
      return keys.list(page);
    },
    KEYS_FAILED,
  );
  answer('accountCreateKey', ({ keys }, name, routing) => keys.create(name, routing), KEYS_FAILED);
  answer('accountSetKeyGroup', ({ keys }, id, routing) => keys.setGroup(id, routing), KEYS_FAILED);
  answer('accountRenameKey', ({ keys }, id, name) => keys.rename(id, name), KEYS_FAILED);
  answer('accountDeleteKey', ({ keys }, id) => keys.delete(id), KEYS_FAILED);
  answer('accountRevealKey', ({ keys }, id) => keys.reveal(id), KEYS_FAILED);
  answer('accountCopyKey', ({ keys }, id) => keys.copyKey(id), KEYS_FAILED);
  answer('accountUseKey', ({ keys }, id) => keys.use(id), KEYS_FAILED);
}
