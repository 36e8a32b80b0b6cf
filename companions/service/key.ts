import { randomInt, timingSafeEqual } from 'node:crypto';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Route, ServiceError } from './http.ts';

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';

/** The development key: made at the first start, then kept where only its owner can read it. */
export async function developmentKey(folder: string): Promise<{ key: string; file: string }> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, 'development-key');
  const stored = await readFile(file, 'utf8').catch(() => '');
  if (stored.trim()) {
    await chmod(file, 0o600);
    return { key: stored.trim(), file };
  }
  const key = `sk-${Array.from({ length: 48 }, () => LETTERS[randomInt(LETTERS.length)]).join('')}`;
  await writeFile(file, `${key}\n`, { mode: 0o600 });
  return { key, file };
}

/** The same routes, for callers that send the key as their bearer token. */
export function behindKey(key: string, routes: Route[]): Route[] {
  const expected = Buffer.from(`Bearer ${key}`);
  return routes.map((route) => ({
    ...route,
    handle(exchange) {
      const given = Buffer.from(exchange.request.headers.authorization ?? '');
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
        throw new ServiceError(401, 'The API key is missing or not valid.', {
          code: 'invalid_api_key',
        });
      }
      return route.handle(exchange);
    },
  }));
}
