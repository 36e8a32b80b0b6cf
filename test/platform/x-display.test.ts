/*
 * Tests the X11 side of the system services against a real X server: global shortcuts, the
 * clipboard and the notice that a server has gone. Two display links, opened through a worker that
 * is built beforehand, play two applications that compete for keys and exchange texts. They share
 * one server, which also receives the synthetic key presses, while the last test starts a server
 * of its own to end it.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { buildDisplayWorker, startXServer } from '#test/x-server';
import { XServer } from '../../src/platform/chromium/desktop/x11/server.ts';
import { createClipboard } from '../../src/platform/chromium/system/clipboard.ts';
import { hasProgram } from '../../src/platform/chromium/system/programs.ts';
import { createShortcuts } from '../../src/platform/chromium/system/shortcuts.ts';
import {
  connectDisplay,
  type XDisplayLink,
} from '../../src/platform/chromium/system/x11/display.ts';

const hasServer = process.platform === 'linux' && hasProgram('Xvfb');
let folder: string;
let server: Awaited<ReturnType<typeof startXServer>>;
/** Two applications on one desktop. */
let ours: XDisplayLink;
let other: XDisplayLink;

beforeAll(async () => {
  if (!hasServer) return;
  vi.stubEnv('WAYLAND_DISPLAY', '');
  folder = mkdtempSync(join(tmpdir(), 'display-'));
  const worker = join(folder, 'worker.mjs');
  // The two do not depend on each other and run side by side, but connectDisplay needs both: a
  // server to reach and the built worker file.
  [server] = await Promise.all([startXServer(), buildDisplayWorker(worker)]);
  ours = (await connectDisplay(worker)) as XDisplayLink;
  other = (await connectDisplay(worker)) as XDisplayLink;
});
afterAll(async () => {
  vi.unstubAllEnvs();
  if (!hasServer) return;
  // The links close before their server stops, so neither meets a broken connection.
  await Promise.all([ours.close(), other.close()]);
  server.stop();
  rmSync(folder, { recursive: true });
});

/** The numbers of an evdev keyboard, as the server has it. */
const KEYS = { control: 37, shift: 50, p: 33, numLock: 77 };

/**
 * Presses the keys in the given order and releases them in reverse, as a hand would: control,
 * shift, p goes down as 37, 50, 33 and up as 33, 50, 37. The reversal changes the rest array in
 * place, which belongs to this call alone.
 */
async function typeKeys(...keys: (keyof typeof KEYS)[]): Promise<void> {
  const test = await new Promise<{ FakeInput: (...args: number[]) => void }>((resolve, reject) => {
    server.client.require('xtest', (error, extension) =>
      error ? reject(error) : resolve(extension as never),
    );
  });
  // The X event codes for KeyPress and KeyRelease.
  const [down, up] = [2, 3];
  for (const key of keys) test.FakeInput(down, KEYS[key], 0, 0, 0, 0);
  for (const key of keys.reverse()) test.FakeInput(up, KEYS[key], 0, 0, 0, 0);
}

it.runIf(hasServer)(
  'hears a combination alone, whatever lock is on, until it is let go',
  async () => {
    const pressed = vi.fn();
    const shortcuts = createShortcuts({ getDisplay: () => ours, isHeadless: false });
    const rivals = createShortcuts({ getDisplay: () => other, isHeadless: false });
    expect(shortcuts.register('Control+Shift+P', pressed)).toBe(true);
    // X grants the grab of a combination to one client at a time, so the second application is
    // turned down.
    expect(rivals.register('Control+Shift+P', pressed)).toBe(false);
    expect(shortcuts.register('Control+Hyper', pressed)).toBe(false);

    await typeKeys('control', 'shift', 'p');
    await vi.waitFor(() => expect(pressed).toHaveBeenCalledTimes(1));
    // Pressed and released once, Num Lock stays on and marks the key events that follow with its
    // modifier.
    await typeKeys('numLock');
    // Lacks Shift and must not count. Together with the next line the total is 2; a 3 would mean
    // that this one was heard too.
    await typeKeys('control', 'p');
    await typeKeys('control', 'shift', 'p');
    await vi.waitFor(() => expect(pressed).toHaveBeenCalledTimes(2));

    shortcuts.unregisterAll();
    // The release and the new grab travel on different connections, so the rival may have to try
    // more than once.
    await vi.waitFor(() => expect(rivals.register('Control+Shift+P', pressed)).toBe(true));
    expect(shortcuts.cursor()).toEqual({ x: 320, y: 240 });
  },
);

it.runIf(hasServer)('shares texts with other applications', async () => {
  const [mine, theirs] = [ours, other].map((display) =>
    createClipboard({ getDisplay: () => display, isHeadless: false }),
  );
  expect(await mine?.readText()).toBe('');
  // The middle text exceeds the 262,140 bytes of an ordinary X request; the short one after it
  // shows that nothing of it is left behind.
  for (const text of ['grüße 日本\n', 'x'.repeat(3_000_000), 'last']) {
    await mine?.writeText(text);
    // Compared outside the matcher, so that a failure does not print three million characters.
    expect((await theirs?.readText()) === text).toBe(true);
  }
  // The clipboard changes hands here: the first application must now read the other's text, not
  // its own last one.
  await theirs?.writeText('answer');
  expect(await mine?.readText()).toBe('answer');
  await theirs?.clear();
  expect(await mine?.readText()).toBe('');
});

it.runIf(hasServer)(
  'hears that its desktop has ended, also when it was just speaking',
  async () => {
    const desktop = await startXServer();
    const connected = await XServer.connect();
    const gone = vi.fn();
    connected?.onGone(gone);
    desktop.stop();
    // The server ends while nobody listens, and a request is the first to notice.
    execFileSync('sleep', ['0.5']);
    void connected?.lookForManager();
    await vi.waitFor(() => expect(gone).toHaveBeenCalledOnce());
  },
);
