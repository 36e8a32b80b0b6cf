/*
 * Makes a randomly named folder on the server, writes one small file into it and reports two
 * things: whether the server keeps to conditional writes, and whether a listing shows the file
 * after its PUT and no longer after its DELETE. The first write has to come before the condition
 * tests, which need a file that is there.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { ConfigSyncTestResult } from '#shared/host';
import { isVaultName, randomName } from './names.ts';
import { WebDav, type WebDavConnection } from './webdav.ts';

/** Some servers call a tag weak, and refuse it, while the file is younger than a second. */
const YOUNG_MS = 1200;
const WRITTEN = [200, 201, 204];
const REFUSED = 412;

/** Tries what a server keeps to, in a folder of its own that goes again. */
export async function probeServer(connection: WebDavConnection): Promise<ConfigSyncTestResult> {
  const server = new WebDav(connection);
  await server.makeRoot();
  const folder = `/test-${randomName(10)}/`;
  const name = randomName();
  await server.makeFolder(folder);
  const write = async (headers: Record<string, string>) =>
    server.ask({
      method: 'PUT',
      path: folder + name,
      headers,
      body: randomName(),
      expected: [...WRITTEN, REFUSED],
    });
  const isListed = async () =>
    (await server.list(folder, isVaultName))?.some((file) => file.name === name) ?? false;

  // A server that ignores conditions answers the first two writes with a 2xx and fails here. The
  // right tag then has to be accepted, at once or after 1200 ms.
  async function keepsConditions(): Promise<boolean> {
    if ((await write({ 'if-none-match': '*' })).status !== REFUSED) return false;
    if ((await write({ 'if-match': '"another"' })).status !== REFUSED) return false;
    for (const pause of [0, YOUNG_MS]) {
      if (pause) await wait(pause);
      const { headers } = await server.ask({
        method: 'GET',
        path: folder + name,
        expected: [200],
      });
      const tag = String(headers.etag ?? '');
      if (tag && (await write({ 'if-match': tag })).status !== REFUSED) return true;
    }
    return false;
  }

  try {
    await write({ 'if-none-match': '*' });
    const wasListed = await isListed();
    const conditionalWrites = await keepsConditions();
    await server.ask({ method: 'DELETE', path: folder + name, expected: [200, 202, 204] });
    return { conditionalWrites, appendOnly: wasListed && !(await isListed()) };
  } finally {
    // A failed removal is swallowed, so that it replaces neither the result nor the error that
    // ended the try block.
    await server
      .ask({ method: 'DELETE', path: folder, expected: [200, 202, 204, 404] })
      .catch(() => {});
  }
}
