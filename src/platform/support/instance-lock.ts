import { createHash } from 'node:crypto';
import { accessSync, constants, mkdirSync, openSync, rmSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Database from 'better-sqlite3';
import type { Event } from '#platform';
import { Emitter } from './emitter.ts';

/** One process of the application for each user-data folder. */
export interface InstanceLock {
  /** False when another process holds the folder; that one is told these arguments. */
  request(userDataFolder: string, argv: string[]): boolean;
  /** Whether this process holds a folder. */
  readonly isHeld: boolean;
  readonly onSecondStart: Event<{ argv: string[] }>;
  /**
   * Whether the holder has heard what it was told. Settles within seconds also when it hangs; wait
   * for it before ending the process.
   */
  readonly told: Promise<boolean>;
  dispose(): void;
}

const MAX_MESSAGE_BYTES = 1024 * 1024;
const TELL_TIMEOUT_MS = 2000;
/** Processes that ask at the same moment are in each other's way for so long at most. */
const LOCK_TIMEOUT_MS = 100;
/** Longest path of a socket, on the strictest of the systems. */
const MAX_SOCKET_PATH_BYTES = 100;

/** The address at which the holder of a folder listens. Every process computes the same one. */
function addressOf(folder: string): string {
  const id = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\tessary-${id}`;
  const inside = join(folder, 'instance.sock');
  if (Buffer.byteLength(inside) <= MAX_SOCKET_PATH_BYTES) return inside;
  // On Linux an open folder has a short name, too. On macOS each user has a temporary folder.
  return process.platform === 'linux'
    ? `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`
    : join(tmpdir(), `tessary-${id}.sock`);
}

/**
 * The system takes this lock back when its holder ends, however it ends. So there is no stale lock
 * to recognise, and no moment at which two processes could both take one over. Answers "busy" when
 * another process holds it, and nothing on a file system without locks: then every start counts.
 */
function lockFile(path: string): Database.Database | 'busy' | undefined {
  let file: Database.Database | undefined;
  try {
    file = new Database(path, { timeout: LOCK_TIMEOUT_MS });
    file.exec('BEGIN EXCLUSIVE');
    return file;
  } catch (error) {
    file?.close();
    return error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY'
      ? 'busy'
      : undefined;
  }
}

function listen(address: string, heard: (argv: string[]) => void): Server {
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('error', () => {});
    socket.on('data', (chunk: string) => {
      text += chunk;
      if (text.length > MAX_MESSAGE_BYTES) socket.destroy();
    });
    socket.on('end', () => {
      try {
        const argv: unknown = JSON.parse(text);
        if (Array.isArray(argv)) heard(argv.filter((part) => typeof part === 'string'));
      } catch {
        // Not one of our own processes.
      }
    });
  });
  // Without its socket the holder hears of no second start; the lock holds all the same.
  server.on('error', () => {});
  if (process.platform !== 'win32') rmSync(address, { force: true });
  server.listen(address);
  server.unref();
  return server;
}

function send(address: string, argv: string[]): Promise<void> {
  return new Promise((settle, fail) => {
    const socket = createConnection(address, () => socket.end(JSON.stringify(argv)));
    socket.setTimeout(TELL_TIMEOUT_MS, () => socket.destroy(new Error('the holder hangs')));
    socket.on('error', fail);
    socket.on('close', () => settle());
    socket.resume();
  });
}

/** The holder may have taken the lock a moment ago and not listen yet. */
async function tell(address: string, argv: string[]): Promise<boolean> {
  const deadline = Date.now() + TELL_TIMEOUT_MS;
  while (Date.now() < deadline) {
    try {
      await send(address, argv);
      return true;
    } catch {
      await delay(50);
    }
  }
  return false;
}

export function createInstanceLock(): InstanceLock {
  const secondStart = new Emitter<{ argv: string[] }>();
  let held: { folder: string; file: Database.Database | undefined; server: Server } | undefined;
  let told = Promise.resolve(true);

  const dispose = () => {
    held?.server.close();
    held?.file?.close();
    held = undefined;
  };

  return {
    get isHeld() {
      return held !== undefined;
    },
    onSecondStart: secondStart.event,
    get told() {
      return told;
    },
    request(userDataFolder, argv) {
      const folder = resolve(userDataFolder);
      if (held?.folder === folder) return true;
      // Only the user may open the lock, which would let others hold it, or reach the socket, which
      // takes messages.
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      // This failure says in words which folder can't be written to.
      accessSync(folder, constants.W_OK);
      const file = lockFile(join(folder, 'instance.lock'));
      const address = addressOf(folder);
      if (file === 'busy') {
        told = tell(address, argv);
        return false;
      }
      dispose();
      held = {
        folder,
        file,
        server: listen(address, (heard) => secondStart.emit({ argv: heard })),
      };
      return true;
    },
    dispose,
  };
}
