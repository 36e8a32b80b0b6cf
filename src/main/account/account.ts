import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import type { Clipboard } from '#platform';
import { CodedError, messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { PaymentWindow } from './contract.ts';
import { signInDeveloper } from './developer-sign-in.ts';
import { AccountError } from './error.ts';
import { fingerprint } from './keys/agent-key.ts';
import type { ReportingService } from './reporting/reporting.ts';
import { type AccountRuntime, createAccountRuntime } from './runtime.ts';

export interface AccountOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  env: NodeJS.ProcessEnv;
  clipboard: Clipboard;
  /** Learns who is signed in, and drops what is still to be told of somebody who signs out. */
  reporting: Pick<ReportingService, 'bindReportingIdentity' | 'clearReportingIdentity' | 'reset'>;
  paymentWindow: PaymentWindow;
  /**
   * Ends what an account has going here: dictation, phone link and turns. Called at sign-out, and when
   * somebody else signs in after a session that has lapsed.
   */
  endAccountWork(): Promise<void>;
}

/** The user's account at the service. */
export interface Account {
  /**
   * Fails when it may not chat. Answers a test that fails with "auth_required" once somebody else
   * has signed in since.
   */
  assertChatAccount(): Promise<() => void>;
  /** Looks in advance what the account may do, so that the first prompt needn't wait for it. */
  prepare(): void;
  /** The account as the present host-core keeps it. Fails with "host_unavailable" without one. */
  runtime(): Promise<AccountRuntime>;
  isSignedIn(): boolean;
  /** Signs out, and ends everything that the account has going. Fails with what didn't work. */
  signOut(): Promise<void>;
  readonly paymentWindow: PaymentWindow;
}

export function createAccount(options: AccountOptions): Account {
  const { backends, logger, env, clipboard, reporting, paymentWindow } = options;
  let current:
    | { host: HostClient; runtime: Promise<AccountRuntime>; http?: AccountRuntime['http'] }
    | undefined;
  /** A second click joins the first. */
  let signingOut: Promise<void> | undefined;
  /** Of the key that was copied last. */
  let copied: string | undefined;

  async function copy(key: string): Promise<void> {
    await clipboard.writeText(key);
    copied = fingerprint(key);
  }

  /** Empties the clipboard, unless the user has copied something else since. */
  async function forgetCopiedKey(): Promise<void> {
    const key = copied;
    copied = undefined;
    if (key && fingerprint(await clipboard.readText()) === key) await clipboard.clear();
  }

  async function start(host: HostClient): Promise<AccountRuntime> {
    const runtime = await createAccountRuntime({
      host,
      logger,
      copy,
      isPaying: () => paymentWindow.isOpen,
      endWork: options.endAccountWork,
    });
    await signInDeveloper(runtime, env).catch((error) =>
      logger.app('runtime', 'warn', 'the development account could not sign in', {
        data: messageOf(error),
      }),
    );
    return runtime;
  }

  function runtime(): Promise<AccountRuntime> {
    const host = backends.getHost();
    if (!host) throw new AccountError('host_unavailable', 'Account host is unavailable');
    if (current?.host === host) return current.runtime;

    reporting.clearReportingIdentity();
    paymentWindow.close();
    current?.http?.retire();
    const mine: typeof current = { host, runtime: start(host) };
    current = mine;
    mine.runtime.then(
      ({ http }) => {
        mine.http = http;
        if (current !== mine) {
          http.retire();
          return;
        }
        reporting.bindReportingIdentity(() => {
          const user = backends.getHost() === host ? http.currentUser : null;
          return user ? { id: user.id, username: user.username, epoch: http.epoch } : undefined;
        });
      },
      () => {
        // The next call tries it again.
        if (current === mine) current = undefined;
      },
    );
    return mine.runtime;
  }

  async function signOut(): Promise<void> {
    paymentWindow.close();
    reporting.reset();
    const clipboardCleared = forgetCopiedKey().catch(() => {});
    const { logout } = await runtime();
    const ends = await Promise.allSettled([logout(), options.endAccountWork()]);
    await clipboardCleared;
    for (const end of ends) if (end.status === 'rejected') throw end.reason;
  }

  return {
    prepare() {
      // Failures are reported by the request that needs the account, not here.
      if (!backends.getHost()) return;
      runtime()
        .then(({ service }) => service.access())
        .catch(() => {});
    },
    runtime: async () => runtime(),
    isSignedIn: () => typeof current?.http?.identity === 'number',
    paymentWindow,

    async assertChatAccount() {
      // Chats need it too, and say so in their own way.
      backends.host();
      try {
        const { http, service } = await runtime();
        await service.assertChatAllowed();
        const { epoch } = http;
        return () => {
          if (http.epoch === epoch && http.identity !== null) return;
          throw new CodedError('auth_required', 'Account session changed');
        };
      } catch (error) {
        if (!(error instanceof AccountError)) throw error;
        throw new CodedError(error.code, error.message);
      }
    },

    signOut() {
      signingOut ??= signOut().finally(() => {
        signingOut = undefined;
      });
      return signingOut;
    },
  };
}
