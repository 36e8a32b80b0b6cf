// The entry of the main process on a machine that its user looks at from another one: no window,
// but a server for paired desktops.
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { createHeadlessShell } from '#platform/headless';
import { messageOf } from '#shared/errors';
import { programsFolder } from './folders.ts';
import { layFoundation } from './foundation.ts';
import {
  type Answer,
  type Errand,
  errandArguments,
  readKey,
  untilFree,
} from './remote-host/errands.ts';
import { openRemoteHost } from './remote-host/host.ts';

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '0' },
    pair: { type: 'boolean', default: false },
    'pairing-lifetime-ms': { type: 'string', default: '600000' },
    // Asks for an API key, on standard input.
    key: { type: 'boolean', default: false },
  },
});

const say = (mark: string, content: object) => console.log(`${mark} ${JSON.stringify(content)}`);

/** The application that starts this program from elsewhere reads these lines. */
function tell({ ready, pairing, isKeyStored }: Answer): void {
  if (isKeyStored) console.log('The API key works, and is stored.');
  else say('WEXA_HOST_READY', ready);
  if (pairing) say('WEXA_HOST_PAIRING_TOKEN', pairing);
}

async function run(): Promise<void> {
  const errand: Errand = {
    id: randomUUID(),
    ...(values.pair && { pairingLifetimeMs: Number(values['pairing-lifetime-ms']) }),
    ...(values.key && { key: await readKey() }),
  };
  // Apart from what a desktop application of the same user keeps, since both may run.
  process.env.WEXA_DESKTOP_DATA_DIR ||= join(homedir(), '.wexa-desktop', 'wexa-host', 'data');
  // A key store would need somebody who opens it.
  process.env.WEXA_DESKTOP_KEY_STORE ||= 'none';
  const programs = programsFolder(fileURLToPath(import.meta.url));
  const shell = createHeadlessShell({
    applicationPath: programs,
    resourcesPath: join(programs, '..', 'resources'),
    isPackaged: true,
    argv: errandArguments(errand),
  });
  const foundation = layFoundation({ shell, programs, env: process.env });
  const answer = await untilFree(foundation, errand.id);
  if (answer) {
    tell(answer);
    process.exit();
  }

  const host = await openRemoteHost(foundation, { port: Number(values.port) });
  tell(await host.run(errand));
  if (values.key) host.quit();
}

run().catch((error) => {
  const message = messageOf(error);
  if (!values.key) say('WEXA_HOST_FAILED', { message });
  // Goes to the file to which the window sends its user when the program does not start.
  console.error(values.key ? `The API key was not stored: ${message}` : message);
  process.exit(1);
});
