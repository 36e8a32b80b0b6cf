import { spawn } from 'node:child_process';
import process from 'node:process';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';

/**
 * The system's store for the secrets of its user. Both calls fail when it is missing, locked or
 * hangs.
 */
export interface KeyStore {
  /** Null when the store is open and has no such entry. */
  read(name: string): Promise<string | null>;
  /** Done when the store has answered with the same value. */
  keep(name: string, value: string): Promise<void>;
}

/** Time for the user to unlock the store. */
const UNLOCK_TIMEOUT_MS = 120_000;

/** The file stands beside that of host-core. */
const program = () => fileURLToPath(new URL('./host-core-key-store.mjs', import.meta.url));

async function ask(action: 'read' | 'keep', name: string, value = ''): Promise<string | null> {
  const child = spawn(process.execPath, [program(), action, name], {
    stdio: ['pipe', 'pipe', 'ignore'],
    timeout: UNLOCK_TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  const kill = () => child.kill('SIGKILL');
  process.once('exit', kill);
  try {
    const exit = new Promise<number | null>((resolve, reject) => {
      child.once('close', resolve);
      child.once('error', reject);
    });
    child.stdin.on('error', () => {});
    child.stdin.end(value);
    const [answer, code] = await Promise.all([text(child.stdout), exit]);
    if (code !== 0) throw new Error('the key store cannot be used');
    return JSON.parse(answer);
  } finally {
    process.off('exit', kill);
  }
}

export const systemKeyStore: KeyStore = {
  read: (name) => ask('read', name),
  async keep(name, value) {
    await ask('keep', name, value);
  },
};
