/*
 * Drives a running service over HTTP, much as a browser would, to check registration, sign-in,
 * purchases, keys, sessions, notices and traces. Each test gets its own temporary folder and
 * service, torn down when it ends. `visitor` holds one mutable set of headers, which `ask` fills
 * from the answers and sends with the next request, so the requests of a test depend on their
 * order. `signIn` builds on `ask`, and `codeIn` waits for a code in what the service prints.
 */
import { constants, publicEncrypt } from 'node:crypto';
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';

const USER = 'GET /api/user/self';
const REFRESH = 'POST /api/user/auth/refresh';

function folderOfService(): string {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  return folder.path;
}

async function start(folder: string, environment?: Record<string, string>) {
  const service = await startService(folder, environment);
  // Vitest runs these callbacks last registered first, so the service stops before the folder that
  // `folderOfService` registered earlier is removed.
  onTestFinished(() => service.stop());
  return service;
}

/** Somebody who talks to the account pages by hand. */
function visitor(service: RunningService) {
  const headers: Record<string, string> = {};

  async function ask(what: string, body?: object) {
    const [method, path] = what.split(' ');
    const response = await fetch(`${service.url}${path}`, {
      method,
      headers,
      body: body && JSON.stringify(body),
    });
    const [cookie] = response.headers.getSetCookie();
    // Only the first cookie of an answer is kept, cut down to its `name=value` part, as attributes
    // are not sent back. An answer without a cookie leaves the former one in place.
    if (cookie) headers.cookie = cookie.split(';')[0] ?? '';
    const answer = JSON.parse(await response.text());
    if (answer.data?.access_token) {
      headers.authorization = `Bearer ${answer.data.access_token}`;
      headers['x-auth-session'] = answer.data.session.sid;
    }
    return { status: response.status, ...answer };
  }

  async function signIn(username: string, password?: string) {
    // Without a password given, the one in the service's account file is used, so tests can sign
    // in to accounts they have not registered.
    const seeded = JSON.parse(await readFile(service.accountFile, 'utf8')).password;
    const { public_key: key, kid } = (await ask('GET /api/user/login/encryption-key')).data;
    const encrypted = publicEncrypt(
      { key, padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha256' },
      Buffer.from(password ?? seeded),
    );
    return ask('POST /api/user/login?turnstile=', {
      username,
      password_encrypted: encrypted.toString('base64'),
      encryption_key_id: kid,
    });
  }

  return { headers, ask, signIn };
}

const codeIn = (service: RunningService) =>
  vi.waitFor(() => {
    // The first run of exactly six digits in the output counts, even if later codes follow it.
    // Until there is one, the throw makes `vi.waitFor` try again.
    const [code] = service.printed().match(/\b\d{6}\b/) ?? [];
    if (!code) throw new Error('No code has arrived.');
    return code;
  });

it('takes somebody from registration to a key for the models, and forgets nothing of it', async () => {
  const folder = folderOfService();
  let service = await start(folder);
  const { ask, signIn } = visitor(service);
  const form = { username: 'ada', password: 'engine-no-1', email: 'ada@example.org' };
  await ask('GET /api/verification?email=ada%40example.org&turnstile=');
  // A wrong code must not use up the right one: the same form passes below with the code that was
  // printed.
  expect(await ask('POST /api/user/register', { ...form, verification_code: '0' })).toMatchObject({
    success: false,
    code: 'CODE_WRONG',
  });
  const registration = { ...form, verification_code: await codeIn(service) };
  expect(await ask('POST /api/user/register', registration)).toMatchObject({ success: true });
  expect((await signIn('ada', 'engine-no-2')).code).toBe('LOGIN_FAILED');
  await signIn('ada', form.password);
  expect((await ask(USER)).data).toMatchObject({ username: 'ada', group: 'default' });

  const purchase = { plan_id: 2, payment_method: 'alipay' };
  const order = await ask('POST /api/subscription/epay/pay', purchase);
  const again = await ask('POST /api/subscription/epay/pay', purchase);
  // Ordering the same plan again while the first order is unpaid gives that order back, not a
  // second one.
  expect(again.data.out_trade_no).toBe(order.data.out_trade_no);
  const ledger = `GET /api/user/topup/self?keyword=${order.data.out_trade_no}`;
  expect((await ask(ledger)).data.items).toMatchObject([{ status: 'pending' }]);
  const page = await fetch(order.url, { method: 'POST', body: new URLSearchParams(order.data) });
  expect(await page.text()).toContain('Cutter for 88 CNY');
  const pay = () => fetch(`${order.url}/pay`, { method: 'POST', redirect: 'manual' });
  // Both payments are sent at once; after the restart the account must hold one subscription, not
  // two.
  const [paid] = await Promise.all([pay(), pay()]);
  expect(paid.headers.get('location')).toBe('/orders/pay');

  await ask('POST /api/token/', { name: 'laptop', group: 'studio' });
  const [key] = (await ask('GET /api/token/search?keyword=laptop')).data.items;
  const { key: value } = (await ask(`POST /api/token/${key.id}/key`)).data;
  const models = async () =>
    (await fetch(`${service.url}/v1/models`, { headers: { authorization: `Bearer ${value}` } }))
      .status;
  expect(await models()).toBe(200);

  // SIGKILL leaves the process no chance to save anything on its way out, so what is checked after
  // the restart must have been on disk already. Waiting for `exit` keeps two processes from
  // working in the folder at once.
  service.process.kill('SIGKILL');
  await once(service.process, 'exit');
  const { url } = service;
  service = await start(folder);
  // `visitor` still holds the first service object, so its requests reach the new process only if
  // the address is unchanged. `models` reads the reassigned variable instead.
  expect(service.url).toBe(url);
  expect((await ask(ledger)).data.items).toMatchObject([{ status: 'success' }]);
  expect((await ask('GET /api/subscription/self')).data.subscriptions).toHaveLength(1);
  expect((await ask(USER)).data.group).toBe('studio');

  expect(await models()).toBe(200);
  await ask('PUT /api/token/', { id: key.id, name: 'laptop', status: 2 });
  expect(await models()).toBe(401);
  await ask('PUT /api/token/', { id: key.id, name: 'laptop', status: 1 });
  expect(await models()).toBe(200);
  await ask(`DELETE /api/token/${key.id}`);
  expect(await models()).toBe(401);
});

it('asks for a code where an account wants one', async () => {
  const service = await start(folderOfService());
  const { ask, signIn } = visitor(service);
  const { require_2fa, flow_token } = (await signIn('careful')).data;
  expect(require_2fa).toBe(true);
  expect((await ask(USER)).status).toBe(401);
  // A wrong code leaves the flow open: the same `flow_token` is accepted with the right code next.
  expect((await ask('POST /api/user/login/2fa', { flow_token, code: '1' })).success).toBe(false);
  await ask('POST /api/user/login/2fa', { flow_token, code: await codeIn(service) });
  expect((await ask(USER)).data.username).toBe('careful');
});

it('renews sessions, also when an answer was lost, and ends one whose cookie was copied', async () => {
  // With a lifetime of zero seconds an access token has expired as soon as it is issued, so only
  // the cookie can carry the session on.
  const service = await start(folderOfService(), { TESSARY_ACCESS_SECONDS: '0' });
  const { ask, signIn, headers } = visitor(service);
  await signIn('subscriber');
  expect(await ask(USER)).toMatchObject({ status: 401, code: 'AUTH_TOKEN_EXPIRED' });
  const first = headers.cookie ?? '';
  expect((await ask(REFRESH)).status).toBe(200);
  // Going back to the first cookie plays a client that never got the answer to its refresh. This
  // is accepted, and the refresh after it uses whatever cookie `headers` then holds.
  headers.cookie = first;
  expect((await ask(REFRESH)).status).toBe(200);
  expect((await ask(REFRESH)).status).toBe(200);
  const current = headers.cookie;
  // The session has moved on since, so the first cookie now counts as copied. The whole session
  // ends with it: the current cookie is refused too.
  headers.cookie = first;
  expect((await ask(REFRESH)).code).toBe('AUTH_REVOKED');
  headers.cookie = current;
  expect((await ask(REFRESH)).status).toBe(401);
});

it('keeps somebody signed in by one cookie where an account is of that kind', async () => {
  const service = await start(folderOfService());
  const { ask, signIn, headers } = visitor(service);
  headers['new-api-user'] = String((await signIn('oldtimer')).data.id);
  expect(headers.cookie).toMatch(/^session=/);
  expect((await ask(USER)).data.username).toBe('oldtimer');
  await ask('GET /api/user/logout');
  expect((await ask(USER)).status).toBe(401);
});

it('has legal texts, an announcement where somebody has written one, and room for traces', async () => {
  const folder = folderOfService();
  const { ask, headers } = visitor(await start(folder));
  expect((await ask('GET /api/user-agreement')).data).toContain('# User agreement');
  expect((await ask('GET /api/notice')).data).toBe('');
  // The file is written while the service runs, and the next request must already show it.
  await writeFile(join(folder, 'notice.md'), 'Closed on Sunday');
  expect((await ask('GET /api/notice')).data).toBe('Closed on Sunday');
  headers.authorization = 'Bearer public-key';
  const traces = 'POST /api/public/otel/v1/traces';
  expect(await ask(traces, { resourceSpans: [] })).toMatchObject({ partialSuccess: {} });
  expect(await readFile(join(folder, 'traces.jsonl'), 'utf8')).toBe('{"resourceSpans":[]}\n');
});
