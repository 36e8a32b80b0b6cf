/*
 * Checks the outbox against sudden death on either side of it. First the writing program is killed
 * and its file is compared with the numbers it had printed as accepted; then the receiving
 * host-core is killed in the middle of several flushes and must still end up with each message
 * once and in order. In both tests the data folder outlives the killed process, and the next round
 * goes on from what lies there.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { expect, it, vi } from 'vitest';
import { PersistenceOutbox } from '#main/outbox';
import type { HostClient } from '#shared/host';
import { type HostCore, startHostCore, temporaryFolder } from '#test/host-core';
import { createSourceProgram } from '#test/source-program';

/** Queues messages without end, and prints the number of each that is safe. */
const SOURCE = `
  import { PersistenceOutbox } from '#main/outbox';
  const outbox = new PersistenceOutbox({ dataDir: process.argv[2], log: console.error });
  const content = 'x'.repeat(20_000);
  for (let number = 0; ; number += 1) {
    const message = { id: String(number), content };
    await outbox.enqueue({ key: message.id, sessionId: 's', message }, () => null);
    console.log(number);
  }
`;

it('has every accepted message in its file, whenever the application is killed', async () => {
  const program = await createSourceProgram(SOURCE);
  const dataDir = mkdtempSync(join(tmpdir(), 'outbox-'));
  try {
    // The rounds share one folder, and numbering starts at 0 in each. The limits grow so that each
    // round has numbers to check that the file did not hold before.
    for (const accepted of [1, 20, 60]) {
      const child = program.start([dataDir], { stdio: ['ignore', 'pipe', 'inherit'] });
      // Subscribed before the output is read, since the exit may come while the loop still runs
      // and would then be missed.
      const exit = once(child, 'exit');
      let last = -1;
      for await (const line of createInterface(child.stdout as Readable)) {
        last = Number(line);
        // Lines already in the pipe are still read after the kill, so `last` can pass the limit.
        // The loop ends when the output closes.
        if (last === accepted) child.kill('SIGKILL');
      }
      await exit;
      const stored = JSON.parse(
        readFileSync(join(dataDir, 'session-message-outbox.json'), 'utf8'),
      ) as { key: string }[];
      const keys = new Set(stored.map(({ key }) => key));
      // Keys from an earlier round are queued again in the next; equal sizes show that they
      // replace their entry and do not double it.
      expect(keys.size).toBe(stored.length);
      // If the last printed number is 61, the keys 0 to 61 must all be there. More may be stored,
      // as a message can be saved before its number is printed.
      expect(
        Array.from({ length: last + 1 }, (_, number) => keys.has(String(number))),
      ).not.toContain(false);
    }
  } finally {
    rmSync(dataDir, { recursive: true });
    await program.dispose();
  }
});

it('brings every message once, though host-core is killed again and again', async () => {
  const folder = temporaryFolder();
  const ids = Array.from({ length: 1000 }, (_, number) => `m${number}`);
  let host: HostCore | undefined = await startHostCore(folder.path);
  // Reads `host` at each call, so the outbox gets undefined while host-core is down and the new
  // process once it is up.
  const getHost = () =>
    host && ({ isAvailable: () => true, call: host.call.bind(host) } as unknown as HostClient);
  const outbox = new PersistenceOutbox({ dataDir: folder.path, log: () => {} });
  try {
    const { session } = await host.call('session.create', { title: 'Long' });
    await Promise.all(
      ids.map((id) => {
        const createdAt = new Date().toISOString();
        const message = { id, role: 'user', content: id, createdAt, status: 'complete' } as const;
        return outbox.enqueue({ key: id, sessionId: session.id, message }, () => null);
      }),
    );
    for (const waiting of [900, 600, 300]) {
      const draining = outbox.flush(getHost);
      await vi.waitUntil(() => outbox.size() <= waiting, { interval: 5 });
      const killed = host;
      // Cleared before the kill, so that a flush still running is not handed the dying process.
      host = undefined;
      await killed.kill();
      // The interrupted flush has to settle without an error, or the test fails here.
      await draining;
      host = await startHostCore(folder.path);
    }
    await outbox.flush(getHost);
    const stored = await host.call('session.get', { id: session.id });
    // Compares the whole list, so a message that is lost, doubled or out of order fails alike.
    expect(stored.session?.messages.map(({ id }) => id)).toEqual(ids);
  } finally {
    outbox.dispose();
    await host?.kill();
    folder.remove();
  }
});
