import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, it, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { createMainEvents } from '#main/core';
import { CodedError } from '#shared/errors';
import { RACP_WS_SUBPROTOCOL } from '#shared/racp';
import { temporaryFolder } from '#test/host-core';
import { createRemoteHostsBoot, type RemoteHostsBootOptions } from './hosts.ts';

const folder = temporaryFolder();
afterAll(folder.remove);

/** A remote host that lets everybody in, and has one session. */
async function startHost() {
  const server = new WebSocketServer({
    port: 0,
    host: '127.0.0.1',
    handleProtocols: () => RACP_WS_SUBPROTOCOL,
  });
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(server, 'listening');
  server.on('connection', (socket) =>
    socket.on('message', (text) => {
      const { id } = JSON.parse(String(text));
      // The same result answers every request, whatever its method: session/list takes its one
      // session from it.
      const result = { deviceToken: 'token', sessions: [{ id: 's', updatedAt: '' }] };
      // A JSON-RPC message without an id is a notification and gets no answer.
      if (id) socket.send(JSON.stringify({ jsonrpc: '2.0', id, result }));
    }),
  );
  return { server, url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/` };
}

const open = (isAvailable = true, more: Partial<RemoteHostsBootOptions> = {}) =>
  createRemoteHostsBoot({
    dataDir: folder.path,
    encryption: {
      isAvailable: () => isAvailable,
      encrypt: (text) => Buffer.from(text),
      decrypt: (bytes) => bytes.toString(),
    },
    events: createMainEvents(),
    sendToRenderer() {},
    clientInfo: { name: 'a test', version: '1' },
    getLocale: () => 'de',
    ...more,
  });

it('spends no pairing token where it could not keep what it gets', async () => {
  const { server, url } = await startHost();
  const connected = vi.fn();
  server.on('connection', connected);
  await expect(open(false).pair({ url, pairingToken: 'p' })).rejects.toMatchObject({
    errorCode: 'REMOTE_STORAGE_UNAVAILABLE',
    message: expect.stringContaining('Schlüsselbund'),
  });
  // The check of the storage comes before the token is exchanged, so the server must not have seen
  // even a connection.
  expect(connected).not.toHaveBeenCalled();
  server.close();
});

it('keeps apart two machines of one name, and says which can be reached', async () => {
  const [first, second] = [await startHost(), await startHost()];
  const hosts = open();
  const pair = ({ url }: { url: string }) =>
    hosts.pair({ url, pairingToken: 'p', label: ' My  Box! ' });
  // The label is trimmed, put in small letters and joined by hyphens, so ' My  Box! ' becomes
  // my-box after the host name of the url.
  expect(await pair(first)).toMatchObject({ hostKey: '127.0.0.1-my-box', connected: true });
  // The urls differ in their port, so this is another machine; its wanted key is taken, and
  // numbering starts at 2.
  expect(await pair(second)).toMatchObject({ hostKey: '127.0.0.1-my-box-2', connected: true });
  // The same machine again takes its own place.
  expect(await pair(first)).toMatchObject({ hostKey: '127.0.0.1-my-box' });
  expect(hosts.sessions()).toHaveLength(2);
  await hosts.removeHost('127.0.0.1-my-box');
  // The plain key is free again, but a known url keeps the key it has, as long as that is the
  // wanted one with a number after it.
  expect(await pair(second)).toMatchObject({ hostKey: '127.0.0.1-my-box-2' });
  expect(await hosts.list()).toHaveLength(1);
  await pair(first);

  // Cuts the lines from the server's side; the client hears of it later, so the state is polled.
  for (const client of first.server.clients) client.terminate();
  const reached = async () =>
    Object.fromEntries((await hosts.list()).map(({ url, connected }) => [url, connected]));
  await vi.waitFor(async () =>
    expect(await reached()).toEqual({ [first.url]: false, [second.url]: true }),
  );
  await hosts.closeAll();
  await expect(hosts.list()).rejects.toMatchObject({ errorCode: 'AGENT_UNAVAILABLE' });

  first.server.close();
  const next = open();
  // Both hosts are still stored, but the first server no longer listens, and only those that came
  // up are counted.
  expect(await next.open()).toBe(1);
  await next.closeAll();
  second.server.close();
});

it.each([
  ['root@box: Permission denied (publickey).', undefined, 'Anmeldung abgelehnt'],
  ['Host key verification failed.', undefined, 'anderen Schlüssel'],
  ['ssh: connect to host box port 22: Connection refused', undefined, 'nicht erreichbar'],
  ['the remote Node.js is too old', 'node-too-old', 'Node.js 22'],
  ['something new', 'unheard-of', 'something new'],
])('says in the language of the window why a machine was not set up: %s', async (...row) => {
  const [reason, step, message] = row;
  // The row's step goes into the error's data; 'unheard-of' matches no sign, so that error keeps
  // its own message.
  const exec = () => Promise.reject(new CodedError('HOST_BOOTSTRAP_FAILED', reason, { step }));
  const transport = { exec, execWithInput: exec, forward: exec, dispose() {} };
  const hosts = open(true, { sshBootstrap: { buildTransport: () => transport } });
  await expect(hosts.bootstrapHost({ host: 'box' })).rejects.toMatchObject({
    errorCode: 'HOST_BOOTSTRAP_FAILED',
    message: expect.stringContaining(message),
  });
});
