import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { newKeyValue } from './account/keys.ts';
import { type Route, ServiceError } from './http.ts';

/** The service charges by the length of a request and its answer, whatever the model. */
const BYTES_PER_TOKEN = 4;

/** The development key: made at the first start, then kept where only its owner can read it. */
export async function developmentKey(folder: string): Promise<{ key: string; file: string }> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'development-key');
  const stored = await readFile(file, 'utf8').catch(() => '');
  if (stored.trim()) {
    await chmod(file, 0o600);
    return { key: stored.trim(), file };
  }
  const key = newKeyValue();
  await writeFile(file, `${key}\n`, { mode: 0o600 });
  return { key, file };
}

export interface KeyGate {
  /** Whether the key works now. */
  admits(key: string): boolean;
  /** Takes what a request has cost from the owner of its key. */
  charge(key: string, tokens: number): void;
}

/** The same routes, for callers that send a key as their bearer token. */
export function behindKey(gate: KeyGate, routes: Route[]): Route[] {
  return routes.map((route) => ({
    ...route,
    async handle(exchange) {
      const { request, response } = exchange;
      const key = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
      if (!gate.admits(key)) {
        throw new ServiceError(401, 'The API key is missing or not valid.', {
          code: 'invalid_api_key',
        });
      }
      const { bytesWritten = 0 } = response.socket ?? {};
      await route.handle(exchange);
      if (route.method !== 'POST') return;
      const answered = (response.socket?.bytesWritten ?? bytesWritten) - bytesWritten;
      const asked = Number(request.headers['content-length'] ?? 0);
      gate.charge(key, Math.ceil((asked + answered) / BYTES_PER_TOKEN));
    },
  }));
}
