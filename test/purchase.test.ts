/*
 * Buys one plan through the desktop application while a gate in front of the service kills the
 * application at seven chosen moments, one after the other. The application's requests go through
 * the gate, which asks a callback before it hands a request on and again before it hands the
 * answer back. Each new run starts on the same data folder, so it has to go on from what the
 * former one left. The accounts that the service has stored show at the end what was bought.
 */
import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { createDesktopProgram, type DesktopProcess } from '#test/desktop-process';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';

/** "before": the service doesn't hear of the request. "after": the application gets no answer. */
type Moment = `${'before' | 'after'} ${string}`;

/** In the order in which a purchase comes to them. */
const MOMENTS: Moment[] = [
  'before POST /api/subscription/epay/pay',
  'after POST /api/subscription/epay/pay',
  'after POST /api/payment/pay',
  'before GET /api/subscription/self',
  'before POST /api/token/',
  'after POST /api/token/',
  'after POST /api/token/key',
];

/**
 * Drops the query and the first path segment that is a number or 32 hex digits, so that one name
 * fits whatever id is in the path: POST /api/token/12/key?x=1 becomes POST /api/token/key. A slash
 * at the end stays, as in 'POST /api/token/'.
 */
const nameOf = (method = '', path = '') =>
  `${method} ${path.replace(/\?.*/, '').replace(/\/(?:\d+|[0-9a-f]{32})(?=\/|$)/, '')}`;

/** Stands between the application and the service, and sees every request pass. */
async function startGate(service: RunningService, pass: (moment: Moment) => Promise<boolean>) {
  const gate = createServer(async (asked, response) => {
    const { method, url, headers } = asked;
    const name = nameOf(method, url);
    const body = await buffer(asked);
    if (!(await pass(`before ${name}`))) return void response.destroy();
    const onward = request(`${service.url}${url}`, { method, headers }).end(body);
    const [answer] = (await once(onward, 'response')) as [IncomingMessage];
    const content = await buffer(answer);
    // By now the service has done its work, and what gets lost is its answer.
    if (!(await pass(`after ${name}`))) return void response.destroy();
    response.writeHead(answer.statusCode ?? 500, answer.headers).end(content);
  });
  gate.listen(0, '127.0.0.1');
  await once(gate, 'listening');
  // Connections that are kept alive would hold the server open, so they are cut as well.
  onTestFinished(() => void gate.close().closeAllConnections());
  return `http://127.0.0.1:${(gate.address() as AddressInfo).port}`;
}

it('costs one order, one subscription and one key, wherever the application dies over it', async () => {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  const account = JSON.parse(await readFile(service.accountFile, 'utf8'));
  await writeFile(service.accountFile, JSON.stringify({ ...account, username: 'newcomer' }));
  const program = await createDesktopProgram();
  onTestFinished(program.dispose);

  const left = [...MOMENTS];
  let desktop: DesktopProcess | undefined;
  /** All at once: a host-core that outlives the others keeps the next one waiting. */
  async function die() {
    for (const name of ['main', 'host-core', 'agent-sidecar'] as const) desktop?.kill(name);
    await desktop?.exited;
  }
  onTestFinished(die);
  const url = await startGate(service, async (moment) => {
    if (moment !== left[0]) return true;
    // Taken off before the wait, so that requests which come in while the application dies are
    // compared with the next moment.
    left.shift();
    // The connection breaks after the application has exited, so it can't treat the break as an
    // ordinary network error.
    await die();
    return false;
  });

  const stored = async () =>
    JSON.parse(await readFile(join(folder.path, 'service', 'accounts.json'), 'utf8'));

  /** What somebody does who sees how far the order is. True when there is nothing left to do. */
  async function goOn({ requestFromPage }: DesktopProcess): Promise<boolean> {
    const snapshot = await requestFromPage('accountSnapshot');
    if (!snapshot.ok) throw new Error(snapshot.message);
    const { user, payment } = snapshot.value;
    if (!user) throw new Error('Nobody is signed in.');
    if (!payment || payment.state === 'failed') {
      await requestFromPage('accountCheckout', { planId: 2, method: 'alipay' });
    } else if (payment.state === 'pending') {
      await requestFromPage('accountReopenPayment', payment.id);
      const [{ ticket }] = (await stored()).orders;
      // This goes through the gate too, and fails when the application is killed at 'after POST
      // /api/payment/pay'. The service has the payment by then, so the error doesn't matter.
      await fetch(`${url}/api/payment/${ticket}/pay`, { method: 'POST' }).catch(() => {});
    }
    // Judged by the state from before the step above, so whoever has just paid has to look again.
    return payment?.state === 'configured';
  }

  /** One run of the application, until it has what it wants or dies. */
  async function live(): Promise<boolean> {
    const deaths = left.length;
    const life = program.start({
      dataDir: join(folder.path, 'data'),
      service: { ...service, url },
    });
    desktop = life;
    try {
      await life.ready;
      while (!(await goOn(life))) await sleep(100);
      return true;
    } catch (error) {
      // A list that got shorter, say from 7 to 6, means that this death was planned and another
      // run has to follow. Other errors end the test.
      if (left.length < deaths) return false;
      throw error;
    }
  }
  // Each run that returns false has used up at least one moment, so seven moments make eight runs
  // at most.
  while (!(await live()));
  // A moment that doesn't come would hold up those behind it, and they would still be in the list.
  expect(left).toEqual([]);

  const { users, orders, subscriptions, keys } = await stored();
  const { id } = users.find((user: { username: string }) => user.username === 'newcomer');
  const own = (list: { user_id: number }[]) => list.filter(({ user_id }) => user_id === id);
  // Orders aren't filtered by user: there must be exactly one in the whole store.
  expect(orders).toMatchObject([{ userId: id, status: 'success' }]);
  expect(own(subscriptions)).toMatchObject([{ plan_id: 2 }]);
  expect(own(keys)).toMatchObject([{ group: 'studio' }]);
  const snapshot = await desktop?.requestFromPage('accountSnapshot');
  expect(snapshot).toMatchObject({ value: { payments: [{ state: 'configured' }] } });
});
