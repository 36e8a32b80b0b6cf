// The Tessary service for development: the part of the real one that the application needs, on
// this machine only. It ends when whoever started it closes its standard input.
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import process from 'node:process';
import { parseArgs } from 'node:util';
import { createAccounts } from './account/index.ts';
import { chatRoutes } from './chat/index.ts';
import { readRelaySettings } from './chat/relay.ts';
import { createHttpServer } from './http.ts';
import { behindKey, developmentKey } from './key.ts';
import { marketRoutes } from './markets/index.ts';
import { mediaRoutes } from './media/index.ts';
import { modelRoutes } from './models.ts';
import { createOrderList } from './orders.ts';
import { speechRoutes } from './speech/index.ts';
import { traceRoutes } from './traces.ts';
import { updateRoutes } from './updates.ts';

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    'data-dir': { type: 'string', default: join(homedir(), '.tessary-service') },
  },
});
const folder = resolve(values['data-dir']);
const speed = Number(process.env.TESSARY_MODEL_SPEED ?? 1);

const { key, file: keyFile } = await developmentKey(folder);
const accounts = await createAccounts({
  folder,
  developmentKey: key,
  rules: JSON.parse(process.env.TESSARY_ACCOUNT_RULES ?? '{}'),
  accessSeconds: Number(process.env.TESSARY_ACCESS_SECONDS ?? 900),
  slowSeconds: Number(process.env.TESSARY_SLOW_SECONDS ?? 20),
  // Standard output belongs to whoever has started the service.
  tell: (message) => console.error(message),
});
const relaySettings = await readRelaySettings(folder, process.env);
const orders = createOrderList(join(folder, 'orders.jsonl'));
/** Time for a picture at the usual speed. */
const PICTURE_SECONDS = 4;
const server = createHttpServer([
  ...behindKey(accounts, [
    ...modelRoutes({ relayed: relaySettings !== undefined }),
    ...chatRoutes({
      speed: speed >= 0 ? speed : 1,
      relaySettings,
      habits: new Set(process.env.TESSARY_MODEL_HABITS?.split(',')),
    }),
    ...speechRoutes(orders.take),
    ...mediaRoutes({
      orders,
      folder: join(folder, 'media'),
      seconds: speed > 0 ? PICTURE_SECONDS / speed : 0,
    }),
  ]),
  ...accounts.routes,
  ...traceRoutes(join(folder, 'traces.jsonl')),
  ...marketRoutes({ keys: accounts, diary: { file: join(folder, 'diary.jsonl'), secret: key } }),
  ...(await updateRoutes(join(folder, 'site'))),
]);

const { accountFile } = accounts;
// Addresses of payment pages outlive the service, so it comes back to the same port if it can.
const portFile = join(folder, 'port');
let lastPort = Number(await readFile(portFile, 'utf8').catch(() => 0)) || 0;
server.on('listening', () => {
  const { port } = server.address() as AddressInfo;
  writeFileSync(portFile, String(port));
  console.log(JSON.stringify({ url: `http://127.0.0.1:${port}`, keyFile, accountFile }));
});
server.on('error', (error) => {
  if (values.port === undefined && lastPort > 0) {
    lastPort = 0;
    server.listen(0, '127.0.0.1');
    return;
  }
  console.error(error.message);
  process.exit(1);
});
server.listen(Number(values.port ?? lastPort), '127.0.0.1');

// A terminal's Ctrl+C reaches the service, too, where it cannot be detached. Running turns still
// talk to their model then; the end comes with the end of the input.
process.on('SIGINT', () => {});
process.stdin.resume().once('close', () => process.exit(0));
