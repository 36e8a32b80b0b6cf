/*
 * Runs the import on a real temporary directory with a faked host-core, and compares three results
 * for each case: the calls made, the files left, and whether a warning was logged.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { HostClient } from '#shared/host';
import { fakeBackends } from '#test/fake-host';
import { createLegacyScheduleImport } from './legacy-schedule.ts';

const FILE = 'scheduled-tasks.json';
const DONE = `${FILE}.imported.bak`;

// An empty list is renamed without a call. Broken JSON and a failed call both leave the file under
// its own name, and a missing file is passed over silently.
it.each([
  { content: '[{"title":"a"}]', fails: false, sent: [{ title: 'a' }], left: DONE },
  { content: '[{"title":"a"}]', fails: true, sent: [{ title: 'a' }], left: FILE, warns: true },
  { content: '[]', fails: false, left: DONE },
  { content: '[{', fails: false, left: FILE, warns: true },
  { content: undefined, fails: false },
])('imports $content once (host-core fails: $fails)', async (test) => {
  const dataDir = await mkdtemp(join(tmpdir(), 'schedule-'));
  onTestFinished(() => rm(dataDir, { recursive: true }));
  if (test.content !== undefined) await writeFile(join(dataDir, FILE), test.content);
  const levels: string[] = [];
  const call = vi.fn(async (_method: string, _params: unknown) => {
    // Being thrown in an async function, this rejects the call, so the import never reaches its
    // rename.
    if (test.fails) throw new Error('no');
    return { imported: 1 };
  });
  const runtime = createLegacyScheduleImport({
    dataDir,
    backends: fakeBackends(() => ({ isAvailable: () => true, call }) as unknown as HostClient),
    logger: { app: (_, level) => levels.push(level) },
  });
  await runtime.importLegacyScheduled();
  expect(call.mock.calls).toEqual(test.sent ? [['scheduled.import', { tasks: test.sent }]] : []);
  expect(await readdir(dataDir)).toEqual(test.left ? [test.left] : []);
  // Quiet cases leave `warns` out, and the comparison turns that undefined into false.
  expect(levels.includes('warn')).toBe(test.warns === true);
});
