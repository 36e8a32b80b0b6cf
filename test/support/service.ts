import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';
import { freePort } from './free-port.ts';
import type { ModelAnswer } from './scripted-model.ts';

export interface RunningService {
  url: string;
  key: string;
  keyFile: string;
  /** Name and password of an account that has a subscription. */
  accountFile: string;
  process: ChildProcess;
  /** The service's output: its accounts and its failures. */
  printed(): string;
  stop(): Promise<void>;
}

const program = fileURLToPath(new URL('../../dist/companions/service.mjs', import.meta.url));

/** The development service with its data in `folder`; its model answers without pauses. */
export async function startService(
  folder: string,
  environment: Record<string, string> = {},
): Promise<RunningService> {
  // The service comes back to the port that it finds here.
  const portFile = join(folder, 'port');
  mkdirSync(folder, { recursive: true });
  if (!existsSync(portFile)) writeFileSync(portFile, String(await freePort()));
  const child = spawn(process.execPath, [program, '--data-dir', folder], {
    stdio: ['pipe', 'pipe', 'pipe'],
    env: { ...process.env, TESSARY_MODEL_SPEED: '0', ...environment },
  });
  const ended = once(child, 'exit');
  let printed = '';
  child.stderr.on('data', (text) => {
    printed += text;
    process.stderr.write(text);
  });
  const lines = createInterface({ input: child.stdout });
  const [line] = await Promise.race([
    once(lines, 'line'),
    ended.then(() => Promise.reject(new Error('The service ended before it was ready.'))),
  ]);
  const { url, keyFile, accountFile } = JSON.parse(line);
  return {
    url,
    keyFile,
    accountFile,
    key: (await readFile(keyFile, 'utf8')).trim(),
    process: child,
    printed: () => printed,
    async stop() {
      child.stdin.end();
      await ended;
    },
  };
}

const PATHS = {
  chat_completions: '/v1/chat/completions',
  responses: '/v1/responses',
  anthropic_messages: '/v1/messages',
};
/** The formats in which its model can be asked. */
export type Format = keyof typeof PATHS;
export const FORMATS = Object.keys(PATHS) as Format[];

/** An answer of the scripted model that comes from the service's own. */
export const passesOnTo =
  ({ url }: RunningService, format: Format): ModelAnswer =>
  async (response, { body, headers }) => {
    const { host: _, connection: __, ...rest } = headers;
    const answer = await fetch(url + PATHS[format], {
      method: 'POST',
      headers: rest as Record<string, string>,
      body: JSON.stringify(body),
    });
    response.writeHead(answer.status, {
      'content-type': String(answer.headers.get('content-type')),
    });
    // Whoever asked may have heard enough, and be gone.
    if (answer.body)
      await pipeline(Readable.fromWeb(answer.body as never), response).catch(() => {});
  };
