import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { openApplication } from '#test/application';
import { readCloseBehavior } from './close-behavior.ts';

let application: ReturnType<typeof openApplication>;
afterEach(() => application.close());

const file = () => join(application.dataDir, 'close-behavior.json');
const [CANCEL, TRAY, QUIT] = [0, 1, 2];

describe('closing the main window', () => {
  it('asks once what to do, and follows the answer from then on', async () => {
    application = openApplication();
    const { shell, state } = application;
    const { questions } = shell.dialogs;
    const window = await application.window();

    expect(window.clickClose()).toBe(false);
    expect(window.clickClose()).toBe(false);
    expect(questions).toHaveLength(1);
    expect(questions[0]?.owner).toBe(window);
    questions[0]?.answer(CANCEL);
    await vi.waitFor(() => expect(state.closePromptOpen).toBe(false));
    expect(window.isVisible).toBe(true);
    expect(existsSync(file())).toBe(false);

    window.clickClose();
    questions[1]?.answer(TRAY);
    await vi.waitFor(() => expect(window.isVisible).toBe(false));
    expect(readFileSync(file(), 'utf8')).toBe('"tray"');
    expect(state.tray).not.toBeNull();

    window.show();
    window.clickClose();
    expect(window.isVisible).toBe(false);
    expect(questions).toHaveLength(2);
  });

  it('quits without a second question when that was the answer', async () => {
    application = openApplication();
    const { shell, state } = application;
    const window = await application.window();
    shell.application.onQuitRequested(({ refuse }) => {
      expect(state.quitConfirmed).toBe(true);
      state.quitting = true;
      refuse();
    });
    window.clickClose();
    shell.dialogs.questions[0]?.answer(QUIT);
    await vi.waitFor(() => expect(state.quitting).toBe(true));
    expect(window.clickClose()).toBe(true);
  });

  it.each([
    { closeBehavior: 'tray', running: ['session'], asksFirst: true },
    { closeBehavior: 'tray', running: [], asksFirst: false },
    { closeBehavior: 'ask', running: ['session'], asksFirst: true },
    { closeBehavior: 'ask', running: [], asksFirst: false },
  ] as const)('quits once no panel shows the tray: $closeBehavior, $running', async (how) => {
    application = openApplication({ getRunningSessionIds: () => how.running });
    const { desktopShell, shell, state } = application;
    const asked = vi.fn();
    shell.application.onQuitRequested(({ refuse }) => {
      asked();
      refuse();
    });
    desktopShell.createTray();
    shell.trays.show(false);
    state.closeBehavior = how.closeBehavior;
    const window = await application.window();
    window.clickClose();
    await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(1));
    expect(state.quitConfirmed).toBe(!how.asksFirst);
    expect(shell.dialogs.questions).toEqual([]);

    // A panel that comes later shows the icon at once.
    shell.trays.show(true);
    expect(shell.trays.all.filter((tray) => !tray.isDestroyed)).toHaveLength(1);
  });

  it('never asks on macOS', async () => {
    application = openApplication({ platform: 'darwin' });
    const window = await application.window();
    expect(window.clickClose()).toBe(true);
    expect(application.shell.dialogs.questions).toHaveLength(0);
  });
});

it('lets nobody quit unasked while the last messages could not be stored', async () => {
  application = openApplication();
  const { events, desktopShell, shell, state } = application;
  state.closeBehavior = 'quit';
  events.storage.emit({ ok: false });
  shell.application.onQuitRequested(({ refuse }) => refuse());
  const window = await application.window();
  window.clickClose();
  expect(state.quitConfirmed).toBe(false);
  void desktopShell.confirmQuitDialog();
  expect(shell.dialogs.questions[0]?.options.detail).toContain('could not be saved');
  events.storage.emit({ ok: true });
  window.clickClose();
  expect(state.quitConfirmed).toBe(true);
});

it('asks before quitting, and takes anything but a clear yes for a no', async () => {
  application = openApplication();
  const { desktopShell, shell } = application;
  for (const [button, quits] of [
    [0, false],
    [1, true],
  ] as const) {
    const answer = desktopShell.confirmQuitDialog();
    const question = shell.dialogs.questions.at(-1);
    expect(question?.options).toMatchObject({ defaultId: 0, cancelId: 0 });
    question?.answer(button);
    expect(await answer).toBe(quits);
  }
});

it.each([
  ['"quit"', 'quit'],
  ['"ask"', 'ask'],
  ['"minimize"', undefined],
  ['7', undefined],
  ['"tray', undefined],
])('reads %s as %s', (content, behavior) => {
  application = openApplication();
  writeFileSync(file(), content);
  expect(readCloseBehavior(application.dataDir)).toBe(behavior);
});
