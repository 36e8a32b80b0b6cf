/*
 * Drives the home page of the gallery through signing in and out, against a bridge that is faked
 * inside the page itself. Since the fake lives in the browser, a test changes its state and reads
 * its calls only by evaluating `account` and `asked` there. The fake is set up anew in each
 * document that loads, signed out and with no key in use. The tests then work by keys and presses,
 * and compare what the page shows with the calls that were recorded.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

/** A service with one account, which has a subscription and a key that nobody uses yet. */
function playService(channels: Record<string, string>) {
  const asked: [string, unknown][] = [];
  const account = { isSignedIn: false, isKeyUsed: false, isAway: false };
  const user = { id: 7, username: 'ada', email: '', group: 'studio', quota: 0 };
  const lists = { plans: [], groups: [], paymentMethods: [], payments: [], payment: null };
  const ok = (value?: unknown) => ({ ok: true, value });
  // Built anew on each call, so a change of `account` shows in the next answer. While `isAway` is
  // set the call still succeeds, but carries a `loadError` and offers no password login.
  const snapshot = () =>
    ok({
      ...lists,
      features: { passwordLogin: !account.isAway },
      ...(account.isAway && { loadError: 'account.unavailable' }),
      user: account.isSignedIn ? user : null,
      subscriptions: account.isSignedIn ? [{ id: 1, planId: 1, status: 'active' }] : [],
      sessionPersistent: true,
    });
  const provider = {
    id: 'sample',
    name: 'Provider',
    enabled: true,
    hasSecret: true,
    models: [{ id: 'sample-large' }],
    defaultModelId: 'sample-large',
  };
  const session = { id: 's', title: 'Tides', mode: 'agent', source: 'desktop' };
  const answers: Record<string, (given: Record<string, string>) => unknown> = {
    accountSnapshot: snapshot,
    // A refusal sits inside the data: `invoke` still wraps it in `ok: true`, so the page sees a
    // call that worked and a login that did not.
    accountLogin({ password }) {
      account.isSignedIn = password === 'right';
      return account.isSignedIn ? snapshot() : { ok: false, code: 'x', message: 'Not right.' };
    },
    accountLogout() {
      account.isSignedIn = false;
      return ok();
    },
    accountListKeys: () =>
      ok({
        userId: 7,
        page: 1,
        pageSize: 20,
        total: 1,
        items: [{ id: 1, name: 'desk', usable: true, selected: account.isKeyUsed }],
      }),
    accountUseKey() {
      account.isKeyUsed = true;
      return ok();
    },
    // The list stays empty until `accountUseKey` has been called, so there is no provider to send
    // a prompt with before that.
    providersList: () => ({ providers: account.isKeyUsed ? [provider] : [] }),
    providersListModels: () => ({ models: [], source: 'cache' }),
    sessionList: () => ({ sessions: [] }),
    sessionCreate: () => ({ session }),
    settingsGet: () => ({ defaultProviderId: 'sample', defaultModelId: 'sample-large' }),
    appGetOnboarding: () => ({ showChecklist: false, steps: [] }),
    agentPrompt: () => ({ turnId: 't' }),
  };
  // Only the source of this function reaches the page, so it can use nothing from the module
  // around it, and the channels come in as an argument. Being global, `asked` and `account` can be
  // read by scripts that are evaluated later.
  Object.assign(globalThis, {
    asked,
    account,
    wexaDesktop: {
      platform: 'linux',
      on: () => () => {},
      async invoke(channel: string, given: Record<string, string>) {
        // Turns the channel back into its name, so that the answers above need not know the
        // strings. An unknown channel becomes '', which has no answer and ends as the error below.
        const name = Object.keys(channels).find((key) => channels[key] === channel) ?? '';
        asked.push([name, given]);
        const data = answers[name]?.(given);
        return data ? { ok: true, data } : { ok: false, error: { code: 'NONE', message: name } };
      },
    },
  });
}

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  // Takes effect only for documents that load afterwards, so it has to come before the first
  // `open`.
  await gallery.page.evaluateOnNewDocument(playService, IPC.invoke);
});
afterAll(() => gallery.close());
beforeEach(async () => {
  await gallery.open('home');
  // Whoever is not signed in is led there at once.
  await press('Set up later');
});

const press = (name: string) =>
  gallery.page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
const type = async (field: string, text: string) => {
  // Waits for the focus instead of setting it, so each use also checks that the dialog itself puts
  // the keyboard in this field.
  await gallery.page.waitForSelector(`${field}:focus`);
  await gallery.page.keyboard.type(text);
};
const textsOf = (selector: string) =>
  gallery.page.$$eval(selector, (all) => all.map(({ textContent }) => textContent));
const valueIn = (field: string) =>
  gallery.page.evaluate(`document.querySelector('${field}').value`);
const sentPrompts = () =>
  gallery.page.evaluate(
    `asked.flatMap(([name, given]) => name === 'agentPrompt' ? given.content : [])`,
  );

async function signIn(password: string) {
  await type('[name="password"]', password);
  await gallery.page.keyboard.press('Enter');
}

it('keeps a prompt until its writer has an account, and sends it then', async () => {
  const { page } = gallery;
  await page.locator('.composer-input').click();
  await page.keyboard.type('When is high tide?');
  await page.keyboard.press('Enter');
  await type('[name="username"]', 'ada');
  await page.keyboard.press('Tab');
  await signIn('wrong');
  await expect.poll(() => textsOf('.account-alert')).toEqual(['Not right.']);
  expect(await valueIn('[name="username"]')).toBe('ada');
  // No Tab comes before this: the focus must be back in the password field. Typing on behind the
  // old text would send 'wrongright', which the fake refuses.
  await signIn('right');
  await expect
    .poll(() => textsOf('.onboarding-step h3'))
    .toEqual(['You are ready for your first conversation']);
  // Signing in alone must not send. The prompt stays in the field until the button below is
  // pressed.
  expect(await sentPrompts()).toEqual([]);
  expect(await textsOf('.composer-input')).toEqual(['When is high tide?']);
  await press('Start using Tessary →');
  await expect.poll(sentPrompts).toEqual(['When is high tide?']);
  await page.waitForSelector('dialog', { hidden: true });
});

it('sends no prompt later on whose writer has put the account off', async () => {
  const { page } = gallery;
  await page.locator('.composer-input').click();
  await page.keyboard.type('When is high tide?');
  await page.keyboard.press('Enter');
  await press('Set up later');
  await press('Register / Sign in');
  await type('[name="username"]', 'ada');
  await page.keyboard.press('Tab');
  await signIn('right');
  await press('Start using Tessary →');
  await page.waitForSelector('dialog', { hidden: true });
  await page.waitForSelector('.composer-input:focus');
  expect(await sentPrompts()).toEqual([]);
  expect(await textsOf('.composer-input')).toEqual(['When is high tide?']);
});

it('lets somebody sign in who was without a connection at first', async () => {
  const { page } = gallery;
  await page.evaluate('account.isAway = true');
  await press('Register / Sign in');
  await expect.poll(() => textsOf('.account-alert')).toHaveLength(1);
  // Nothing is pressed to try again, so the field for the name must get the focus without help.
  await page.evaluate('account.isAway = false');
  await type('[name="username"]', 'ada');
  await page.keyboard.press('Tab');
  await signIn('right');
  await expect
    .poll(() => textsOf('.onboarding-step h3'))
    .toEqual(['You are ready for your first conversation']);
});

it('leaves the keyboard in the dialog when signing in and out changes all of it', async () => {
  const { page } = gallery;
  // When the focused element is removed, the focus falls back to the body, which has no dialog
  // around it, and this gives false.
  const hasFocus = () =>
    page.evaluate(`Boolean(document.activeElement.closest('.account-dialog'))`);
  await press('Account & subscriptions');
  await type('[name="username"]', 'ada');
  await page.keyboard.press('Tab');
  await signIn('right');
  await page.waitForSelector('.key-row');
  await expect.poll(hasFocus).toBe(true);
  await press('Sign out');
  await page.waitForSelector('[name="username"]:focus');
  expect(await valueIn('[name="password"]')).toBe('');
});
