// How soon the application's page paints, against a page of the same bytes whose script does no
// work. Both are loaded in turns into windows that nobody sees, with the bridge of the main window.
// The other end of the bridge has a few projects and sessions, and answers at once.
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createShell } from '#platform/chromium';
import { PROTOCOL_VERSION } from '#shared/app';
import { ErrorCodes } from '#shared/errors';
import { IPC, type RequestContract } from '#shared/ipc';

/**
 * Every round loads both pages once, each in a new window.
 */
const ROUNDS = 15;
/**
 * The folder above the one this module runs from. The built renderer and the bridge are expected
 * there, so the module has to run from the build's own folder.
 */
const built = fileURLToPath(new URL('..', import.meta.url));
const folder = mkdtempSync(join(tmpdir(), 'tessary-paint-'));
cpSync(join(built, 'renderer'), join(folder, 'page'), { recursive: true });
// A second copy, because the scripts in it are rewritten below and the first has to stay as it was
// built.
cpSync(join(built, 'renderer'), join(folder, 'idle'), { recursive: true });

// Puts each whole script into one comment: the browser still loads and reads it, but runs nothing.
// An end of a comment inside would close it early, so its two characters become two others. The
// file grows by four characters, whatever its size.
for (const name of readdirSync(join(folder, 'idle')).filter((file) => file.endsWith('.js'))) {
  const script = join(folder, 'idle', name);
  writeFileSync(script, `/*${readFileSync(script, 'utf8').replaceAll('*/', '* ')}*/`);
}

const shell = createShell({ applicationPath: built, headless: true, endProcess: () => {} });
shell.application.setFolder('userData', join(folder, 'shell'));
await shell.application.whenReady();

const time = '2026-01-01T00:00:00.000Z';
/**
 * Ten sessions for each of six projects, since the remainder picks the project: session 7 belongs
 * to project 1.
 */
const sessions = Array.from({ length: 60 }, (_, index) => ({
  id: `session-${index}`,
  title: `Look into the matter of number ${index}`,
  mode: 'agent',
  permissionMode: 'ask',
  projectPath: `/work/project-${index % 6}`,
  providerId: 'p',
  modelId: 'm',
  createdAt: time,
  updatedAt: time,
  source: 'desktop',
}));
/**
 * The keys are checked against the contract, so a request that is renamed there fails to compile
 * here. The answers are `unknown`, and their shape is not checked.
 */
const answers: { [Key in keyof RequestContract]?: unknown } = {
  appGetVersion: { name: 'desktop', version: '1', protocolVersion: PROTOCOL_VERSION },
  appHealth: { ok: true },
  appGetOnboarding: { showChecklist: false, steps: [] },
  settingsGet: { defaultProviderId: 'p', defaultModelId: 'm' },
  providersList: { providers: [] },
  projectGet: { workspace: { path: '/work/project-0', name: 'project-0' } },
  notificationList: { notifications: [], unreadCount: 0 },
  plansPending: { plans: [] },
  sessionList: { sessions },
  windowControl: { maximized: false },
};
// Every channel gets a handler, also those without an answer above, which get an error at once.
// The page therefore never waits for a request that nobody takes.
for (const [key, channel] of Object.entries(IPC.invoke)) {
  const data = answers[key as keyof RequestContract];
  const answer = data
    ? { ok: true, data }
    : { ok: false, error: { code: ErrorCodes.UNSUPPORTED, message: `${key} is not available` } };
  shell.requests.handle(channel, async () => answer);
}

/** Milliseconds from the navigation to the first thing that can be seen, and to the largest. */
async function paints(page: string): Promise<{ first: number; largest: number }> {
  // The idle page gets the bridge as well, so its cost is in both numbers and drops out of the
  // comparison.
  const window = shell.windows.create({
    title: 'Bench',
    size: { width: 1200, height: 800 },
    page: { bridge: { path: join(built, 'bridge/main-window.js') } },
  });
  await window.page.loadFile(join(folder, page, 'index.html'));
  // The page may have painted before this script arrives, and `buffered` hands over those entries
  // too. The browser reports a larger element whenever one appears, so the last one noted stands.
  // What is drawn after the 1500 ms is not counted.
  const times = await window.page.evaluate(`new Promise((resolve) => {
    const times = {};
    const note = (list) => {
      for (const { name, entryType, startTime } of list.getEntries()) {
        if (name === 'first-contentful-paint') times.first = startTime;
        if (entryType === 'largest-contentful-paint') times.largest = startTime;
      }
    };
    for (const type of ['paint', 'largest-contentful-paint']) {
      new PerformanceObserver(note).observe({ type, buffered: true });
    }
    setTimeout(() => resolve(times), 1500);
  })`);
  // Only one window is open at a time, so no earlier page takes time from the next.
  window.destroy();
  return times as { first: number; largest: number };
}

/**
 * Sorts in place. Of 15 times it takes the one at index 7, with seven on either side. An empty
 * list gives `NaN`.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? Number.NaN;
const times = { idle: [] as number[], page: [] as number[], drawn: [] as number[] };
for (let round = 0; round < ROUNDS; round += 1) {
  times.idle.push((await paints('idle')).first);
  const { first, largest } = await paints('page');
  times.page.push(first);
  // The largest paint of the real page only; the idle page counts with its first paint alone.
  times.drawn.push(largest);
}
await shell.dispose();
rmSync(folder, { recursive: true, force: true });

/**
 * Everything is shown relative to this: with 200 ms here, a page that needs 300 ms prints 1.50.
 */
const idle = middle(times.idle);
const show = (name: string, time: number) =>
  console.log(`${name.padEnd(24)}${time.toFixed(0)} ms  ${(time / idle).toFixed(2)}`);
show('the same bytes, idle', idle);
show('the page', middle(times.page));
show('the page, all drawn', middle(times.drawn));
