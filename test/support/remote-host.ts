import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';
import process from 'node:process';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import type { RacpEvent } from '#shared/racp';
import {
  createRacpRemoteHostClient,
  wsClientTransport,
} from '../../src/main/remote/client/index.ts';
import { freePort } from './free-port.ts';

const clientInfo = { name: 'a test', version: '1' };
const PATIENCE_MS = 60_000;

/** Benchmarks want this, too, so it does without the test runner's own. */
async function until<Found>(what: string, find: () => Found | undefined | false): Promise<Found> {
  const deadline = performance.now() + PATIENCE_MS;
  while (performance.now() < deadline) {
    const found = find();
    if (found) return found;
    await wait(10);
  }
  throw new Error(`${what} has not come`);
}

/** The packed program, installed for a user whose home folder is `home`. */
export function installRemoteHost(home: string, environment: Record<string, string>) {
  const env = {
    ...process.env,
    // The installation looks whether the Node.js there is new enough.
    PATH: [dirname(process.execPath), process.env.PATH].join(delimiter),
    HOME: home,
    WEXA_DESKTOP_DATA_DIR: '',
    ...environment,
  };
  mkdirSync(home, { recursive: true });
  const site = join(home, 'site');
  const archive = execFileSync(process.execPath, ['scripts/pack-remote-host.mjs', site], {
    encoding: 'utf8',
  }).trim();
  execFileSync('tar', ['-xzf', archive], { cwd: home });
  const install = () =>
    execFileSync('sh', [join(home, basename(archive, '.tar.gz'), 'install.sh')], { env });
  install();
  const program = join(home, '.wexa-desktop/wexa-host/current/wexa-host.js');
  const children: ChildProcess[] = [];

  return {
    install,
    dataDir: join(home, '.wexa-desktop/wexa-host/data'),

    /** Starts it as the installation does, and answers what it says when it is ready. */
    async start() {
      // Later on, it comes back to the port that it had.
      const port = children.length === 0 ? await freePort() : 0;
      const child = spawn(process.execPath, [program, '--port', String(port), '--pair'], {
        env,
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      children.push(child);
      let said = '';
      child.stdout.on('data', (piece) => (said += piece));
      const read = (mark: string) => {
        const [, content] = new RegExp(`^${mark} (.*)\\n`, 'm').exec(said) ?? [];
        return content && JSON.parse(content);
      };
      const pairing = await until('the pairing token', () => read('WEXA_HOST_PAIRING_TOKEN'));
      const ready = read('WEXA_HOST_READY');
      const pairingToken: string = pairing.token;
      return { child, url: `ws://127.0.0.1:${ready.port}/v1/racp/ws`, pairingToken };
    },

    /** Somebody on that machine enters a key. */
    async enterKey(key: string) {
      const child = spawn(process.execPath, [program, '--key'], { env });
      child.stdin.end(`${key}\n`);
      const [said, complaint] = await Promise.all([text(child.stdout), text(child.stderr)]);
      return said + complaint;
    },

    async end() {
      for (const child of children) {
        if (child.exitCode !== null || child.signalCode !== null) continue;
        child.kill();
        await once(child, 'exit');
      }
    },
  };
}

/** A desktop at the other end of the line. */
export async function connectDesktop(url: string, token: string) {
  const events: RacpEvent[] = [];
  const { client, connect, close } = createRacpRemoteHostClient({
    transport: wsClientTransport({ url, token }),
    clientInfo,
  });
  client.subscribe((event) => events.push(event));
  await connect();
  return {
    client,
    request: client.request,
    subscribe: client.subscribe,
    close,
    events,

    /** The next event that fits, also among those that have come. */
    next: <Found>(find: (event: RacpEvent) => Found | undefined | false): Promise<Found> =>
      until('the event', () => {
        for (const event of events) {
          const found = find(event);
          if (found) return found;
        }
        return undefined;
      }),
  };
}
