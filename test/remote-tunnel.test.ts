/*
 * Checks port forwards over SSH against a real server that runs on this machine for the time of
 * the tests. Small listeners that send their name to whoever connects show where a forward has
 * led. The tests cover a program that has moved to another port, a local port that is already
 * taken, and a listener that belongs to another user. They share one server and one transport, and
 * are skipped where there is no SSH server program.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { userInfo } from 'node:os';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { eventually } from '#test/eventually';
import { freePort } from '#test/free-port';
import { temporaryFolder } from '#test/host-core';
import { SSHD, startSshServer } from '#test/ssh-server';
import { reserveLocalPort } from '../src/main/remote/ssh/ports.ts';
import { createSystemSshTransport, type SshTransport } from '../src/main/remote/ssh/transport.ts';

const folder = temporaryFolder();
afterAll(folder.remove);

const portOf = (server: Server) => (server.address() as AddressInfo).port;

/** Somebody who listens on this machine, and says their name to everybody. */
async function listen(name: string): Promise<number> {
  // Sends the name and closes, so a reader that waits for the end of the stream gets just the
  // name. Errors of a connection are swallowed, or a caller that hangs up early would bring down
  // the test run.
  const server = createServer((socket) => void socket.on('error', () => {}).end(name));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Belongs to the test that is running, so this helper has to be called from within a test.
  onTestFinished(() => void server.close());
  return portOf(server);
}

describe.runIf(existsSync(SSHD))('a forward', () => {
  let server: ReturnType<typeof startSshServer>;
  let ssh: SshTransport;
  beforeAll(async () => {
    const port = await freePort();
    server = startSshServer(folder.path, port);
    const { identityFile } = server;
    ssh = createSystemSshTransport({
      host: '127.0.0.1',
      port,
      user: userInfo().username,
      identityFile,
    });
    // The server may need a moment before it takes logins, so a harmless command is tried until it
    // succeeds.
    await eventually(() => ssh.exec('true'));
  });
  afterAll(() => {
    ssh.dispose();
    server.end();
  });

  it('leads to the program where it listens by now', async () => {
    const [former, present] = [await listen('a stranger'), await listen('the program')];
    // The file in which a host notes its present port. The forward below asks for the former port,
    // yet must end at the one that is written here.
    const file = join(server.home, '.wexa-desktop/wexa-host/data/paired-devices.json');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ hostId: 'h', port: present, devices: [] }, null, 2));
    const forward = await ssh.forward({
      localPort: await reserveLocalPort(),
      remoteHost: '127.0.0.1',
      remotePort: former,
      mustBeOwn: true,
    });
    expect(await text(connect(forward.localPort, '127.0.0.1'))).toBe('the program');
    await forward.close();
    // Takes the port out of the file again, since a later test in this folder asks for an own
    // program too and must not be led to this one.
    writeFileSync(file, '');
  });

  it('is none where somebody else has taken its near end', async () => {
    // The far end is in order. A forward that merely tried whether its local port answers would
    // take the stranger for itself.
    const remotePort = await listen('the program');
    const taken = await listen('a stranger');
    await expect(
      ssh.forward({ localPort: taken, remoteHost: '127.0.0.1', remotePort }),
    ).rejects.toMatchObject({
      errorCode: 'REMOTE_FORWARD_FAILED',
    });
  });

  // Needs root, because another user can't be taken on without it. Where the platform has no user
  // ids, the test is skipped as well.
  it.runIf(process.getuid?.() === 0)('leads to no program of another user', async () => {
    // Changes the user before it listens, so that the socket belongs to user 65534, and prints the
    // port that the system chose.
    const script = `
      process.setuid(65534);
      const server = require('node:net').createServer().listen(0, '127.0.0.1', () =>
        console.log(server.address().port))`;
    const stranger = spawn(process.execPath, ['-e', script]);
    onTestFinished(() => void stranger.kill());
    // The first output is the port with a line break, which the conversion to a number ignores.
    const [said] = await once(stranger.stdout, 'data');
    const localPort = await reserveLocalPort();
    const request = { localPort, remoteHost: '127.0.0.1', remotePort: Number(said) };
    await expect(ssh.forward({ ...request, mustBeOwn: true })).rejects.toMatchObject({
      errorCode: 'REMOTE_FORWARD_FAILED',
      message: expect.stringContaining('no program of this user'),
    });
  });
});
