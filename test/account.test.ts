/*
 * Boots the whole application against a running service and follows what signing in, signing out,
 * choosing a key or losing a session means for the agent. All tests share one service, but each
 * has a data folder of its own, where a second `run` finds what the first has left. The helpers of
 * `run` speak through the page, as a user would, or go straight to the application and its host to
 * prepare and inspect things. A run ends with `quit` before its folder is opened again or
 * searched.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { MemoryPage } from '#platform/memory';
import { createMemoryShell } from '#platform/memory';
import { ACCOUNT_SECRET_REF } from '#shared/account';
import type { HostClient } from '#shared/host';
import type { AccountRequests, IpcResult, RequestArgs, RequestKey } from '#shared/ipc';
import { IPC } from '#shared/ipc';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';

// The account of the real application, against the real service.

const programs = fileURLToPath(new URL('../dist', import.meta.url));
const folder = temporaryFolder();
let service: RunningService;
/**
 * Only the type is named here, which loads nothing. An ordinary import would load the module
 * before `beforeAll` has set the address.
 */
let createApplication: typeof import('../src/main/composition/application.ts')['createApplication'];

beforeAll(async () => {
  service = await startService(join(folder.path, 'service'));
  process.env.TESSARY_SERVICE_URL = service.url;
  // The service's address is read when its rules are loaded.
  ({ createApplication } = await import('../src/main/composition/application.ts'));
});
afterAll(async () => {
  // The service was given a place inside this folder, so it stops before the folder goes.
  await service.stop();
  folder.remove();
});

/**
 * Read at each call, because `service` is still unset while this module loads.
 */
const account = () => JSON.parse(readFileSync(service.accountFile, 'utf8'));

/** One run of the application, asked as its page asks. */
async function run(dataDir: string, environment: NodeJS.ProcessEnv = {}) {
  const shell = createMemoryShell();
  // `environment` comes last, so that a test can also take a value away: `undefined` for the
  // account file replaces the path given here.
  const env = {
    WEXA_DESKTOP_DATA_DIR: dataDir,
    WEXA_DESKTOP_BOOT_PROBE: '1',
    TESSARY_SERVICE_KEY_FILE: service.keyFile,
    TESSARY_SERVICE_ACCOUNT_FILE: service.accountFile,
    ...environment,
  };
  const application = createApplication({ shell, programs, env });
  // The wait ends when the application calls `booted`; a start that fails rejects it at once
  // instead of letting the test run into its time limit.
  await new Promise((booted, failed) => {
    application.start(booted).catch(failed);
  });
  const page = application.state.mainWindow?.page as MemoryPage;
  /** Everything that the page was told. */
  const told: unknown[] = page.sent;

  async function send(key: RequestKey, ...args: unknown[]): Promise<IpcResult> {
    // The arguments become part of a script's source, where JSON can stand as it is. An
    // `undefined` among them arrives as null.
    const list = JSON.stringify([IPC.invoke[key], ...args]);
    const answer = await page.evaluate(`wexaDesktop.invoke(...${list})`);
    // Answers join what the page was sent unasked, so that the search for secrets covers both.
    told.push(answer);
    return answer as IpcResult;
  }
  return {
    application,
    told,
    send,
    /** An answer about the account. */
    async ask<Key extends keyof AccountRequests>(key: Key, ...args: RequestArgs<Key>) {
      const answer = await send(key, ...args);
      // There are two layers: the outer answer tells of the call, and `data` is the account's own
      // result, with an `ok` of its own.
      return (answer as { data: ReturnType<AccountRequests[Key]> }).data;
    },
    /** In a new session, whose id comes along. */
    async prompt(content: string) {
      const { session } = await application.invokeInternal('sessionCreate', {});
      const answer = await send('agentPrompt', { sessionId: session.id, content });
      return { ...answer, sessionId: session.id };
    },
    /** Whether the agent gets as far as an answer. */
    async isAnswered() {
      // False means that the prompt was refused. One that is accepted but never brings "it works"
      // throws when the wait is over.
      const answer = await this.prompt('say it works');
      if (!answer.ok) return false;
      const { sessionId: id } = answer;
      // A prompt is answered while its turn still runs, so the reply has to be polled for.
      await vi.waitFor(async () => {
        const { session } = await application.invokeInternal('sessionGet', { id });
        expect(session?.messages.at(-1)).toMatchObject({ role: 'assistant', content: 'it works' });
      });
      return true;
    },
    host: application.children.host as HostClient,
    async providers() {
      const answer = await application.children.host?.call('providers.list', {});
      return answer?.providers ?? [];
    },
    async quit() {
      shell.application.quit();
      // Asking to quit does not mean that it is done; the exit code tells when the next run can
      // have the folder.
      await vi.waitFor(() => expect(shell.application.exitCode).toBe(0));
    },
  };
}

/** The service forgets the session, as after a theft. */
async function loseSession(host: HostClient) {
  // Logs out at the service with the stored credentials, behind the application's back: it keeps
  // them and finds out by a later request. It needs a stored sign-in, since `auth` is read without
  // a check.
  const { value } = await host.call('secrets.getForRuntime', { secretRef: ACCOUNT_SECRET_REF });
  const session = JSON.parse(value as string).auth;
  await fetch(`${service.url}/api/user/auth/logout`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${session.accessToken}`,
      'x-auth-session': session.sid,
      cookie: session.cookie,
    },
  });
  return session;
}

// Both runs are given the account file. The first signs in from it by itself; the second must not,
// because the user has signed out in between.
it('signs in at the first start alone, and out for good', async () => {
  const dataDir = join(folder.path, 'new');
  const first = await run(dataDir);
  expect(await first.isAnswered()).toBe(true);
  expect(await first.ask('accountSnapshot')).toMatchObject({
    ok: true,
    value: { user: { username: account().username }, subscriptions: [{ status: 'active' }] },
  });
  expect(await first.ask('accountListKeys')).toMatchObject({
    value: { items: [{ usable: true, selected: true }] },
  });

  // The turn that runs ends with the sign-in.
  const { sessionId } = await first.prompt('wait 60 seconds');
  const isRunning = async () => {
    const { status } = await first.application.invokeInternal('agentGetStatus', sessionId);
    return status.isRunning;
  };
  expect(await isRunning()).toBe(true);
  // A second click changes nothing.
  const ends = [first.ask('accountLogout'), first.ask('accountLogout')];
  expect(await Promise.all(ends)).toEqual([{ ok: true }, { ok: true }]);
  expect(await isRunning()).toBe(false);
  expect(await first.providers()).toEqual([]);
  const refused = { ok: false, error: { code: 'auth_required' } };
  expect(await first.prompt('say hello')).toMatchObject(refused);
  await first.quit();

  const second = await run(dataDir);
  expect(await second.ask('accountSnapshot', 'local')).toMatchObject({ value: { user: null } });
  expect(await second.providers()).toEqual([]);
  expect(await second.prompt('say hello')).toMatchObject(refused);

  expect(await second.ask('accountLogin', account())).toMatchObject({ ok: true });
  const keys = await second.ask('accountListKeys');
  const [key] = keys.ok ? keys.value.items : [];
  // After this sign-in by hand a key is chosen before the agent is asked, whereas the first run
  // had one selected already.
  expect(await second.ask('accountUseKey', key?.id as number)).toEqual({ ok: true });
  expect(await second.isAnswered()).toBe(true);
  await second.quit();
});

// The user changes while one turn of four seconds runs and a second message waits behind it. That
// message must neither be sent at the new user's cost nor get lost.
it('has nobody pay for what an earlier user has left waiting', async () => {
  const { application, ask, host, prompt, send, quit } = await run(join(folder.path, 'two'));
  const { sessionId } = await prompt('wait 4 seconds');
  expect(await send('agentQueuePush', { sessionId, content: 'say it was queued' })).toMatchObject({
    ok: true,
  });
  await loseSession(host);
  // This request meets the lost session. Its own result does not matter here; the `local` one
  // after it shows that nobody is signed in.
  await ask('accountSnapshot');
  expect(await ask('accountSnapshot', 'local')).toMatchObject({ value: { user: null } });
  expect(await ask('accountLogin', { ...account(), username: 'oldtimer' })).toMatchObject({
    value: { user: { username: 'oldtimer' } },
  });
  const keys = await ask('accountListKeys');
  const [key] = keys.ok ? keys.value.items : [];
  // With a key chosen, a missing key cannot be the reason why the queue stands still.
  if (key) await ask('accountUseKey', key.id);

  // Longer than the first turn would have taken.
  await new Promise((over) => setTimeout(over, 6000));
  const { session } = await application.invokeInternal('sessionGet', { id: sessionId });
  // The one message is that of the first turn; had the queued one been sent, there would be two.
  expect(session?.messages.filter(({ role }) => role === 'user')).toHaveLength(1);
  expect(await send('agentQueueList', { sessionId })).toMatchObject({
    data: { entries: [{ content: 'say it was queued' }] },
  });
  await quit();
});

it('goes on with what was set up before there were accounts', async () => {
  const dataDir = join(folder.path, 'old');
  // Without the account file this run has a provider but nobody signed in, so its prompt is
  // refused.
  const before = await run(dataDir, { TESSARY_SERVICE_ACCOUNT_FILE: undefined });
  const [provider] = await before.providers();
  await before.host.call('settings.set', { defaultModelId: 'gpt-6-sol' });
  expect(await before.prompt('say hello')).toMatchObject({ error: { code: 'auth_required' } });
  await before.quit();

  const after = await run(dataDir);
  expect(await after.isAnswered()).toBe(true);
  // A list must match in length too: the old provider is kept under its id, and no second one
  // stands beside it.
  expect(await after.providers()).toMatchObject([{ id: provider?.id }]);
  expect(await after.host.call('settings.get')).toMatchObject({
    defaultProviderId: provider?.id,
    defaultModelId: 'gpt-6-sol',
  });
  await after.quit();
});

it('registers somebody with a code from an e-mail, and signs in with a second one', async () => {
  const { ask, prompt, quit } = await run(join(folder.path, 'codes'));
  const codeFor = (name: string) =>
    vi.waitFor(() => {
      // Without a match `code` is undefined, the expectation fails and `waitFor` tries again. The
      // first line that fits wins, so a name serves for one code: the address for the
      // registration, "careful" for the sign-in.
      const [, code] = new RegExp(`${name}\\b.* is (\\d{6})\\.`).exec(service.printed()) ?? [];
      expect(code).toBeDefined();
      return code as string;
    });
  const email = 'eve@example.org';
  const eve = { username: 'eve', password: 'one two 3' };
  expect(await ask('accountVerifyEmail', { email })).toEqual({ ok: true });
  const form = { ...eve, email, code: await codeFor(email), acceptedTerms: true };
  expect(await ask('accountRegister', form)).toEqual({ ok: true });
  expect(await ask('accountLogin', eve)).toMatchObject({ value: { user: { username: 'eve' } } });
  // Being signed in is not enough: the refusal now names the subscription, no longer the sign-in.
  expect(await prompt('say hello')).toMatchObject({ error: { code: 'subscription_required' } });

  const careful = { ...account(), username: 'careful' };
  // The password alone signs nobody in; `user` stays null until the second code is accepted.
  expect(await ask('accountLogin', careful)).toMatchObject({
    value: { user: null, twoFactorRequired: true },
  });
  const wrong = { ok: false, code: 'CODE_WRONG' };
  // A wrong code does not end the attempt, as the right one still works afterwards without a new
  // login.
  expect(await ask('accountVerifyTwoFactor', { code: '1' })).toMatchObject(wrong);
  const code = await codeFor('careful');
  expect(await ask('accountVerifyTwoFactor', { code })).toMatchObject({
    value: { user: { username: 'careful' }, subscriptions: [{ status: 'active' }] },
  });
  await quit();
});

it('lets somebody sign in again whose stored account cannot be read', async () => {
  const dataDir = join(folder.path, 'damaged');
  const before = await run(dataDir);
  await before.ask('accountSnapshot');
  // JSON that breaks off cannot be parsed. It is written through the host, past the account's own
  // code.
  await before.host.call('secrets.set', { secretRef: ACCOUNT_SECRET_REF, value: '{"version":' });
  await before.quit();

  const after = await run(dataDir);
  // The damaged entry counts as nobody signed in and not as a failure, and the account file does
  // not sign in by itself here.
  expect(await after.ask('accountSnapshot')).toMatchObject({ ok: true, value: { user: null } });
  expect(await after.prompt('say hello')).toMatchObject({ error: { code: 'auth_required' } });
  expect(await after.ask('accountLogin', account())).toMatchObject({ ok: true });
  expect(await after.isAnswered()).toBe(true);
  await after.quit();
});

it('writes no secret anywhere, and tells the page none that it did not ask for', async () => {
  const dataDir = join(folder.path, 'secrets');
  const { ask, host, prompt, quit, told } = await run(dataDir);
  const { username, password } = account();
  await prompt('say hello');
  await ask('accountSnapshot');
  await ask('accountListKeys');
  // Taken now, because the sign-in further down brings another session, whose token is searched
  // for as well.
  const { value } = await host.call('secrets.getForRuntime', { secretRef: ACCOUNT_SECRET_REF });
  const { accessToken, cookie, sid } = JSON.parse(value as string).auth;

  // The wrong password contains the right one, so a record of the failed attempt would be found
  // too.
  expect(await ask('accountLogin', { username, password: `${password}!` })).toMatchObject({
    ok: false,
  });
  expect(await ask('accountLogin', { username, password: `${password}\n` })).toMatchObject({
    code: 'invalid_input',
  });
  expect(await ask('accountLogin', account())).toMatchObject({ ok: true });
  const session = await loseSession(host);
  // The loss is reported once as `session_changed`; from then on there is simply no user.
  expect(await ask('accountSnapshot')).toMatchObject({ ok: false, code: 'session_changed' });
  expect(await ask('accountSnapshot')).toMatchObject({ value: { user: null } });
  expect(await prompt('say hello')).toMatchObject({ error: { code: 'auth_required' } });
  await quit();

  // Of the cookie, the part after the first `=` counts; its name may appear anywhere.
  const secrets = [password, accessToken, cookie.split('=')[1], sid, session.accessToken];
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  // Makes sure that logs are among the files, without which finding no secret would say little.
  expect(files.some((file) => file.includes('logs'))).toBe(true);
  for (const secret of [...secrets, service.key]) {
    // Compares bytes, so text inside a database or another binary file is found as well.
    expect(files.filter((file) => readFileSync(file).includes(secret))).toEqual([]);
    expect(JSON.stringify(told)).not.toContain(secret);
  }
});
