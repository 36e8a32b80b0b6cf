import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMemoryShell } from '#platform/memory';
import { IPC } from '#shared/ipc';
import { createApplication } from './application.ts';
import { layFoundation } from './foundation.ts';
import { type BootReport, registerApplicationActivation } from './start-up.ts';

const PAGE = {
  'renderer/index.html': '<!doctype html><title>Tessary</title>',
  'bridge/main-window.js': '',
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessary-app-'));
  for (const [name, content] of Object.entries(PAGE)) {
    mkdirSync(join(folder, dirname(name)));
    writeFileSync(join(folder, name), content);
  }
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Starts everything but the back ends: the folder holds a page and no programs. */
async function startWithoutPrograms() {
  const shell = createMemoryShell();
  const channels: string[] = [];
  const { handle } = shell.requests;
  shell.requests.handle = (channel, handler) => {
    channels.push(channel);
    return handle.call(shell.requests, channel, handler);
  };
  const env = { WEXA_DESKTOP_DATA_DIR: folder };
  const application = createApplication({ shell, programs: folder, env });
  const report = await new Promise<BootReport>((booted, failed) => {
    application.start(booted).catch(failed);
  });
  return { application, channels, report };
}

it('answers every request of the channel table, and each by one handler', async () => {
  const { channels } = await startWithoutPrograms();
  const own = channels.filter((channel) => channel.startsWith('wexa-desktop/'));
  expect(own.toSorted()).toEqual(Object.values(IPC.invoke).toSorted());
});

it('opens its window and says what is wrong when host-core cannot start', async () => {
  const { application, report } = await startWithoutPrograms();
  expect(application.state.mainWindow?.isVisible).toBe(true);
  expect(report.hostStatus).toMatchObject({ ok: false, component: 'host', fatal: true });
  await expect(application.invokeInternal('pluginList')).rejects.toMatchObject({
    errorCode: 'HOST_UNAVAILABLE',
  });
});

it('shows a start that takes long in the window, whose questions wait for its end', async () => {
  mkdirSync(join(folder, 'companions'));
  writeFileSync(join(folder, 'companions/host-core.mjs'), 'process.stdin.resume();');
  const shell = createMemoryShell();
  const env = { WEXA_DESKTOP_DATA_DIR: folder, WEXA_DESKTOP_CAPTURE: '1' };
  const application = createApplication({ shell, programs: folder, env });
  const started = application.start();
  await vi.waitFor(() => expect(application.state.mainWindow?.isVisible).toBe(true));
  expect(application.state.backendsStarting).not.toBeNull();
  shell.application.quit();
  await started;
});

it('opens no window for someone who quits while it starts', async () => {
  const shell = createMemoryShell();
  const env = { WEXA_DESKTOP_DATA_DIR: folder, WEXA_DESKTOP_CAPTURE: '1' };
  const application = createApplication({ shell, programs: folder, env });
  const started = application.start();
  shell.application.quit();
  await started;
  expect(application.state.mainWindow).toBeNull();
  await vi.waitFor(() => expect(shell.application.exitCode).toBe(0));
});

it('gives way to a newer version that is started, when the user agrees', async () => {
  const { application } = createMemoryShell();
  const relaunch = vi.spyOn(application, 'relaunch');
  const confirmQuitDialog = vi.fn(async (_version?: string) => true);
  registerApplicationActivation(
    application,
    { restoreMainWindow() {}, hasVisibleWindow: () => true, confirmQuitDialog },
    { quitting: false, applicationBooted: true, quitQuestionOpen: false, quitConfirmed: false },
  );
  for (const version of ['0.1.0', '99.0.0']) {
    const other = join(folder, version);
    mkdirSync(other);
    writeFileSync(join(other, 'package.json'), JSON.stringify({ version }));
    application.secondStart.emit({ argv: ['runtime', join(other, 'dist/main/main.mjs')] });
  }
  await vi.waitFor(() => expect(application.exitCode).toBe(0));
  expect(confirmQuitDialog.mock.calls).toEqual([['99.0.0']]);
  expect(relaunch).toHaveBeenCalledOnce();
});

it.each([
  { data: undefined, userData: 'config/Wexa-Desktop Dev' },
  { data: '.wexa-desktop-dev', userData: 'config/Wexa-Desktop Dev' },
  { data: '.wexa-desktop', userData: 'config/Wexa-Desktop' },
  { data: 'other', userData: 'other/shell' },
])('locks the data folder $data in one place, however it was named', ({ data, userData }) => {
  const shell = createMemoryShell();
  shell.application.setFolder('home', folder);
  shell.application.setFolder('applicationData', join(folder, 'config'));
  const env = { WEXA_DESKTOP_DATA_DIR: data && join(folder, data) };
  layFoundation({ shell, programs: folder, env });
  expect(shell.application.folder('userData')).toBe(join(folder, userData));
});
