import { execFileSync } from 'node:child_process';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline/promises';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { replaceFile } from '#node/files';
import { messageOf } from '#shared/errors';
import type { Foundation } from '../foundation.ts';

/**
 * The purpose of a start, beside running the program. While one runs already, that one does it: the
 * two meet at the lock of the data folder, which only their user can reach. So a key stands neither
 * in a command line nor in a file.
 */
export interface Errand {
  id: string;
  pairingLifetimeMs?: number;
  /** An API key for the service. */
  key?: string;
}

/** The outcome of an errand. */
export interface Answer {
  ready: { hostId: string; host: string; port: number; version: string };
  pairing?: { token: string; expiresAt: number };
  isKeyStored?: true;
}

const MARK = 'wexa-host-errand';
const RETRY_MS = 500;
/** A program that was told to end may take ten seconds for that, and a service five to answer. */
const END_TIMEOUT_MS = 30_000;

export const errandArguments = (errand: Errand) => [MARK, JSON.stringify(errand)];

function errandOf([mark, errand = '']: string[]): Errand | undefined {
  return mark === MARK ? (JSON.parse(errand) as Errand) : undefined;
}

const answerFile = (folder: string, id: string) => join(folder, `errand-${id}.json`);

/**
 * Waits for the program that holds the data folder: until it has done the errand, whose answer this
 * is, or until it has ended. Nothing when this program is to run itself.
 */
export async function untilFree(
  { shell: { application }, hasSingleInstanceLock }: Foundation,
  id: string,
): Promise<Answer | undefined> {
  if (hasSingleInstanceLock) return undefined;
  const file = answerFile(application.folder('userData'), id);
  const deadline = performance.now() + END_TIMEOUT_MS;
  while (performance.now() < deadline) {
    const content = await readFile(file, 'utf8').catch(() => undefined);
    if (content !== undefined) {
      await rm(file, { force: true });
      const { answer, message } = JSON.parse(content);
      if (answer) return answer;
      throw new Error(message);
    }
    // Tells the other program again, which remembers what it was told.
    if (application.requestSingleInstanceLock()) return undefined;
    await wait(RETRY_MS);
  }
  throw new Error('another program of this kind runs here, and does not answer');
}

/** Does the errands of programs that were started while this one runs. */
export function doErrands(
  { shell: { application } }: Foundation,
  isQuitting: () => boolean,
  run: (errand: Errand) => Promise<Answer>,
): void {
  const known = new Set<string>();
  application.onSecondStart(async ({ argv }) => {
    const errand = errandOf(argv);
    // A program that is quitting does no errands: the one that asks takes its place in a moment.
    if (isQuitting() || !errand || known.has(errand.id) || !/^[\w-]+$/.test(errand.id)) return;
    known.add(errand.id);
    const outcome = await run(errand).then(
      (answer) => ({ answer }),
      (error) => ({ message: messageOf(error) }),
    );
    const file = answerFile(application.folder('userData'), errand.id);
    await replaceFile(file, JSON.stringify(outcome), 0o600).catch(() => {});
  });
}

/** Reads the key from a pipe, or from the terminal without showing it. */
export async function readKey(): Promise<string> {
  const { stdin, stderr } = process;
  if (!stdin.isTTY) return (await text(stdin)).trim();
  const echo = (mode: 'echo' | '-echo') => execFileSync('stty', [mode], { stdio: 'inherit' });
  const terminal = createInterface({ input: stdin, output: stderr, terminal: false });
  echo('-echo');
  try {
    return (await terminal.question('API key: ')).trim();
  } finally {
    echo('echo');
    stderr.write('\n');
    terminal.close();
  }
}
