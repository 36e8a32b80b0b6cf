import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

const PRELUDE = `
import { closeSync } from 'node:fs';
import { createInterface } from 'node:readline';
const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n');
const stay = () => setInterval(() => {}, 1000);
createInterface({ input: process.stdin }).on('line', (line) => receive(JSON.parse(line)));
`;

/**
 * Writes a program that speaks JSON-RPC lines, for one test, and answers its path. The script
 * defines `receive(message)` and may use `send(message)`; after `stay()` the program outlives its
 * input, which `closeSync(0)` shuts.
 */
export async function scriptedChild(script: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'scripted-child-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const path = join(folder, 'child.mjs');
  await writeFile(path, PRELUDE + script);
  return path;
}
