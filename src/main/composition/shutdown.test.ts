import { describe, expect, it, vi } from 'vitest';
import { createEnds, createMainProcessState } from '#main/core';
import type { Refusable, TrayIcon } from '#platform';
import { settleRunningTurnsForQuit } from './settle-turns.ts';
import { quitWithLastWindow, registerShutdownHandlers, type ShutdownOptions } from './shutdown.ts';

/**
 * Overrides are spread last, so a test can replace any option, the platform included. The handlers
 * register while this runs, so `quit` and `endSession` reach the real listeners as soon as it
 * returns.
 */
function application(overrides: Partial<ShutdownOptions> = {}) {
  const state = createMainProcessState(false);
  let onQuit: (request: Refusable) => void = () => {};
  let onSessionEnd = () => {};
  const done: string[] = [];
  const ends = createEnds({ app: vi.fn() });
  // One end rejects and another, below, throws at once: neither kind of failure may keep the
  // remaining ends from running.
  ends.add('ending plugins', () => Promise.reject(new Error('broken')));
  ends.add('ending the back ends', () => done.push('back ends'));
  ends.add('withdrawing from the desktop', () => {
    throw new Error('no tray');
  });
  // Added last but expected first in `done`: the name of the stage decides the order, not the
  // order of adding.
  ends.add('withdrawing from the desktop', () => done.push('shortcuts'));
  /** Asks to quit, as the system does; true when nobody refused. */
  const quit = () => {
    // The listener has to refuse during the call itself; a refusal after an await would come too
    // late to be seen here.
    let refused = false;
    onQuit({ refuse: () => (refused = true) });
    if (!refused) done.push('quit');
    return !refused;
  };
  registerShutdownHandlers({
    application: {
      quit,
      onQuitRequested: (listener) => {
        onQuit = listener;
        return () => {};
      },
      onSessionEnd: (listener) => {
        onSessionEnd = listener;
        return () => {};
      },
    },
    state,
    hasSingleInstanceLock: true,
    env: {},
    logger: { app: vi.fn() },
    confirmQuitDialog: async () => true,
    showQuestions: () => done.push('question'),
    restoreMainWindow: () => done.push('restore'),
    ends,
    ...overrides,
  });
  return { state, done, quit, endSession: () => onSessionEnd() };
}

describe('quitting', () => {
  it('asks once, ends everything in order whatever fails, and then quits', async () => {
    const { quit, done } = application();
    expect(quit()).toBe(false);
    // It takes three requests: the first opens the question, the second, after the yes, starts the
    // ends, and the third passes because the shutdown is complete. Only that one writes 'quit'.
    await vi.waitFor(() => expect(done).toEqual(['shortcuts', 'back ends', 'quit']));
  });

  it('goes on running when the answer is no, and asks again later', async () => {
    const answers = [false, true];
    const confirmQuitDialog = vi.fn(async () => answers.shift() ?? false);
    const { quit, done } = application({ confirmQuitDialog });
    quit();
    // Comes while the first question is open, so it brings that one forward, which writes
    // 'question', and opens no second one.
    quit();
    // The window is gone, and there is no tray to bring it back from.
    await vi.waitFor(() => expect(done).toEqual(['question', 'restore']));
    expect(confirmQuitDialog).toHaveBeenCalledOnce();
    // Each try asks to quit again. The first opens the second question, whose answer is yes; later
    // ones pass once the ends have run, so 'quit' may be listed more than once.
    await vi.waitFor(() => {
      quit();
      expect(done).toContain('quit');
    });
    expect(confirmQuitDialog).toHaveBeenCalledTimes(2);
  });

  it('is not kept by a question that cannot be put', async () => {
    // The failure counts as a yes, so that a broken dialog can't hold the application open.
    const { quit, done } = application({
      confirmQuitDialog: () => Promise.reject(new Error('no')),
    });
    quit();
    await vi.waitFor(() => expect(done).toContain('quit'));
  });

  it('asks nobody once the session on the desktop is over', async () => {
    // Never answers, so only the end of the session can bring the quit about. It sets the
    // confirmation itself and asks to quit again, past the open question.
    const confirmQuitDialog = vi.fn(() => new Promise<never>(() => {}));
    const { quit, done, endSession } = application({ confirmQuitDialog });
    quit();
    expect(done).toEqual([]);
    endSession();
    await vi.waitFor(() => expect(done).toEqual(['shortcuts', 'back ends', 'quit']));
    expect(confirmQuitDialog).toHaveBeenCalledOnce();
  });

  it('does not ask for a probe', async () => {
    // Would say no, so a question put by mistake would also keep 'quit' from ever appearing.
    const confirmQuitDialog = vi.fn(async () => false);
    const { quit, done } = application({ env: { WEXA_DESKTOP_CAPTURE: '1' }, confirmQuitDialog });
    quit();
    await vi.waitFor(() => expect(done).toContain('quit'));
    expect(confirmQuitDialog).not.toHaveBeenCalled();
  });
});

// The platform is given in each row, so the results don't depend on the machine that runs the
// tests.
it.each([
  { name: 'quits', behavior: 'quit', hasTray: true, platform: 'linux', quits: true },
  { name: 'stays in the tray', behavior: 'tray', hasTray: true, platform: 'linux', quits: false },
  {
    name: 'quits without a tray',
    behavior: 'tray',
    hasTray: false,
    platform: 'linux',
    quits: true,
  },
  { name: 'stays on macOS', behavior: 'quit', hasTray: true, platform: 'darwin', quits: false },
] as const)('$name when its last window closes', async ({ behavior, hasTray, platform, quits }) => {
  const state = createMainProcessState(false);
  state.closeBehavior = behavior;
  state.tray = hasTray ? ({} as TrayIcon) : null;
  const quit = vi.fn();
  let close = () => {};
  const onAllWindowsClosed = (listener: () => void) => {
    close = listener;
    return () => {};
  };
  quitWithLastWindow({ quit, onAllWindowsClosed }, state, platform);
  close();
  // The handler waits one microtask before it decides. Without this pause, the rows that expect no
  // quit would pass before anything was decided.
  await new Promise(setImmediate);
  expect(quit).toHaveBeenCalledTimes(quits ? 1 : 0);
});

describe('the last words of running turns', () => {
  // The size never changes, so an outbox that starts above zero never counts as drained.
  const outbox = (size: number, flush = async () => {}) => ({ flush, size: () => size });

  it('waits no longer than its budget for a host-core that hangs', async () => {
    vi.useFakeTimers();
    const logger = { app: vi.fn() };
    const never = () => new Promise<never>(() => {});
    const settled = settleRunningTurnsForQuit({
      activeTurns: new Map([['s', 't']]),
      abort: never,
      saveSnapshots: async () => {},
      outbox: outbox(3, never),
      logger,
    });
    // The abort uses up 800 ms and the flush the remaining 1200, which spends the budget of 2000.
    // The extra millisecond lets the last wait, of length zero, run out.
    await vi.advanceTimersByTimeAsync(2001);
    await settled;
    expect(logger.app).toHaveBeenCalledWith(
      'lifecycle',
      'warn',
      'quit before streaming replies settled',
      { data: { running: 1, pendingAppends: 3 } },
    );
    vi.useRealTimers();
  });

  it('ends as soon as the aborted turns have', async () => {
    const activeTurns = new Map([['s', 't']]);
    const logger = { app: vi.fn() };
    await settleRunningTurnsForQuit({
      activeTurns,
      // Removes the turn as its own end would. The map and the outbox are then both empty after
      // the first flush, so settling returns without the warning.
      abort: async (sessionId) => activeTurns.delete(sessionId),
      saveSnapshots: async () => {},
      outbox: outbox(0),
      logger,
    });
    expect(logger.app).not.toHaveBeenCalled();
  });
});
