/*
 * Drives devices against WebDAV servers to show that settings and providers travel between them,
 * that each kind of failure yields its own code and status, and that traffic takes the proxy in
 * force. A change arrives only after its device has synced to the server and the other one has
 * synced after that, so the order of the calls matters. Failures come from a proxy before a
 * working server, whose `fault` can be set and cleared in the middle of a test. Cleanup runs after
 * each test, but the servers stay until the last one is done.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, describe, expect, it } from 'vitest';
import type { ConfigSyncRemoteMode } from '#shared/host';
import {
  connectionTo,
  endAll,
  joinVault,
  later,
  server,
  startDevice,
  startQuietDevice,
  startVault,
  syncNow,
} from '#test/sync-devices';
import {
  type Fault,
  hasApache,
  removeServers,
  type ServerName,
  startServerProxy,
} from '#test/webdav-servers';

afterEach(endAll);
afterAll(removeServers);

/**
 * The third value is the `conditionalWrites` that 'configSync.test' has to report for that server.
 * The row for Apache exists only where `hasApache` holds, so the number of tests differs between
 * machines.
 */
const SERVERS: [ServerName, ConfigSyncRemoteMode, conditions: boolean][] = [
  ['webdav-server', 'appendOnly', false],
  ['nephele', 'strict', true],
  ['nephele', 'appendOnly', true],
  ...(hasApache ? ([['apache', 'strict', true]] as [ServerName, 'strict', true][]) : []),
];

describe.each(SERVERS)('over %s, in the mode %s', (name, mode, conditionalWrites) => {
  it('brings a change to the other device, and a deletion', async () => {
    const connection = connectionTo(await server(name), mode);
    const [one, other] = [startDevice(), startDevice()];
    expect(await one.call('configSync.test', connection)).toEqual({
      conditionalWrites,
      appendOnly: true,
    });
    // Set before joining, so that the vault already holds a theme which the second device must
    // learn merely by joining.
    await one.call('settings.set', { theme: 'dark' });
    await joinVault(one, connection);
    await joinVault(other, connection);
    expect(await other.call('settings.get')).toMatchObject({ theme: 'dark' });

    const { provider } = await other.call('providers.create', {
      name: 'Mine',
      baseUrl: 'https://models.test/v1',
      authKind: 'api_key',
      vendorKey: 'custom',
      apiStyle: 'chat_completions',
      models: [{ id: 'm' }],
    });
    // The device with the change goes first. The other way round, `one` would find nothing new and
    // the list below would lack the provider.
    await other.call('configSync.syncNow');
    const { status } = await one.call('configSync.syncNow');
    expect(status).toBe('upToDate');
    expect((await one.call('providers.list', {})).providers).toMatchObject([
      { id: provider.id, name: 'Mine', models: [{ id: 'm' }] },
    ]);
    const imageGeneration = { providerId: provider.id, modelId: 'm' };
    // `other` picks the provider for images without syncing, while `one` deletes it. The deletion
    // has to win, and the setting that names the deleted provider has to become null.
    await other.call('settings.set', { imageGeneration });
    await one.call('providers.delete', { id: provider.id });
    await one.call('configSync.syncNow');
    await other.call('configSync.syncNow');
    expect(await other.call('providers.list', {})).toEqual({ providers: [] });
    expect(await other.call('settings.get')).toMatchObject({ imageGeneration: null });
  });
});

/**
 * Reads the body to its end and drops it, so that an upload does not stall. The returned true
 * marks the request as answered; a fault that yields false lets the request pass to the server.
 */
const answer =
  (status: number, headers: Record<string, string> = {}): Fault =>
  (request, response) => {
    request.resume();
    response.writeHead(status, headers).end();
    return true;
  };

it.each<[what: string, fault: Fault, failure: string, status: string]>([
  ['refuses the login', answer(401), 'AUTH', 'error'],
  ['forbids the folder', answer(403), 'PERMISSION', 'error'],
  [
    'sends requests elsewhere',
    answer(301, { location: 'http://127.0.0.1:1/' }),
    'REDIRECT',
    'error',
  ],
  ['knows no WebDAV', answer(405), 'UNSUPPORTED', 'unsupportedServer'],
  ['is full', answer(507), 'QUOTA', 'error'],
  [
    'takes no new file',
    (request, response) => request.method === 'PUT' && answer(412)(request, response),
    'UNSUPPORTED',
    'unsupportedServer',
  ],
  ['limits requests', answer(429, { 'retry-after': '60' }), 'RATE_LIMIT', 'offline'],
  ['fails', answer(500), 'SERVER', 'offline'],
  ['breaks off', (request) => Boolean(request.socket.destroy()), 'NETWORK', 'offline'],
])(
  'says that a server %s, and goes on when it is well again',
  async (_, fault, failure, status) => {
    const proxy = await startServerProxy(await server('webdav-server'));
    later(proxy.stop);
    const device = startQuietDevice();
    await joinVault(device, connectionTo(proxy.url, 'appendOnly'));
    await device.call('settings.set', { theme: 'dark' });
    proxy.fault = fault;
    // Counted from here because joining has already sent requests. The failing sync may send five
    // at most, which keeps its retries bounded.
    const before = proxy.requests.length;
    await expect(device.call('configSync.syncNow')).rejects.toThrow(`CONFIG_SYNC_${failure}:`);
    expect(proxy.requests.length - before).toBeLessThan(6);
    const failed = await device.call('configSync.getState');
    expect(failed).toMatchObject({ status, lastError: expect.stringContaining(failure) });
    proxy.fault = undefined;
    // The same device recovers without joining again, and the old error has to vanish from its
    // state.
    const well = await device.call('configSync.syncNow');
    expect([well.status, well.lastError]).toEqual(['upToDate', undefined]);
  },
);

it.each([403, 423])('needs no file to go away that the server keeps: %i', async (status) => {
  const { connection, folder, url } = await startVault();
  const proxy = await startServerProxy(url);
  later(proxy.stop);
  const [one, other] = [startQuietDevice(), startQuietDevice()];
  // Only deletions are refused, and only for `one`, since `other` talks to the server directly.
  proxy.fault = (request, response) =>
    request.method === 'DELETE' && answer(status)(request, response);
  await joinVault(one, { ...connection, endpoint: proxy.url });
  for (const theme of ['dark', 'light'] as const) {
    await one.call('settings.set', { theme });
    expect((await syncNow(one)).status).toBe('upToDate');
  }
  await joinVault(other, connection);
  expect(await other.call('settings.get')).toMatchObject({ theme: 'light' });
  const heads = () => readdirSync(join(folder, 'heads')).length;
  // Two syncs with refused deletions leave two files here, yet the newcomer above took 'light',
  // the later theme. Once deletions pass, one more sync brings the folder down to one file.
  expect(heads()).toBe(2);
  proxy.fault = undefined;
  await syncNow(one);
  expect(heads()).toBe(1);
});

it('goes through the proxy that counts for the user', async () => {
  const tunnels: (string | undefined)[] = [];
  const proxy = createServer().listen(0, '127.0.0.1');
  later(() => proxy.close());
  // A CONNECT request carries just host and port as its url, so a scheme is put before it to make
  // it parse. The 200 goes out only once the onward connection stands.
  proxy.on('connect', (request, socket) => {
    tunnels.push(request.url);
    const { hostname, port } = new URL(`http://${request.url}`);
    const onward = connect(Number(port), hostname, () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
    onward.pipe(socket).pipe(onward);
    // Without a listener, an error on either socket would be thrown and end the test run.
    for (const end of [onward, socket]) end.on('error', () => {});
  });
  await once(proxy, 'listening');
  const device = startDevice();
  const { port } = proxy.address() as AddressInfo;
  await device.call('tools.setProxy', { variables: { HTTP_PROXY: `http://127.0.0.1:${port}` } });
  const url = await server('webdav-server');
  await joinVault(device, connectionTo(url, 'appendOnly'));
  expect(new Set(tunnels)).toEqual(new Set([new URL(url).host]));

  // A script of the system chooses by the address, and the desktop asks it.
  tunnels.length = 0;
  const scripted = startDevice();
  await scripted.call('tools.setProxy', { variables: {}, isScripted: true });
  let joining = true;
  // Not awaited here, because joining cannot finish until the loop below has answered the lookups.
  // The `finally` ends the loop after a failure too, which then surfaces at `await joined`.
  const joined = joinVault(scripted, connectionTo(url, 'appendOnly')).finally(() => {
    joining = false;
  });
  for (let answered = 0; joining; await wait(5)) {
    const asked = scripted.told('configSync.findProxy');
    // `answered` counts the lookups dealt with so far: with one answered and two told, the slice
    // holds just the second.
    for (const { lookupId } of asked.slice(answered)) {
      await scripted.call('configSync.proxyFound', { lookupId, proxy: `http://127.0.0.1:${port}` });
    }
    answered = asked.length;
  }
  await joined;
  expect(new Set(scripted.told('configSync.findProxy').map((asked) => asked.url))).toEqual(
    new Set([new URL(url).origin]),
  );
  expect(new Set(tunnels)).toEqual(new Set([new URL(url).host]));
});
