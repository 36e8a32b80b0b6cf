/*
 * Tests how a channel gives up a process that floods it or stops answering. setUp puts a fake
 * process behind a real channel, and the tests steer it through the shared state and read the
 * reason for the loss from there. Time is faked, so minutes of silence pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Emitter, type UtilityProcess } from '#platform';
import { record } from '#shared/values';
import { createChannel } from './channel.ts';

// Has to run before setUp, because createChannel starts its pulse timer right away.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** A process that answers as long as `isWell`. */
function setUp() {
  const messages = new Emitter<unknown>();
  const state = { isWell: true, lost: '', received: 0 };
  const silent = new Emitter<never>().event;
  const process: UtilityProcess = {
    pid: 1,
    unread: 0,
    isBehind: false,
    // A getter, since the channel takes a message's weight from the growth of this number since
    // the message before.
    get received() {
      return state.received;
    },
    postMessage(message) {
      const { id, t } = record(message) ?? {};
      if (state.isWell && t === 'call') messages.emit({ t: 'res', id, ok: true, value: null });
    },
    kill() {},
    onMessage: messages.event,
    onStdout: silent,
    onStderr: silent,
    onExit: silent,
  };
  const channel = createChannel({
    process,
    pluginId: 'a',
    // A slow call never settles, so its weight is never given back.
    answer: ({ api }) => (api === 'slow' ? new Promise(() => {}) : null),
    log() {},
    onLost: (reason) => {
      state.lost = reason;
    },
  });
  /** Messages of a weight that only texts of so many characters have. */
  function call(api: string, times: number) {
    for (let n = 0; n < times; n++) {
      state.received += 1e6;
      messages.emit({ t: 'call', id: 'x', api, args: [] });
    }
  }
  return { channel, state, call };
}

// The quick calls weigh 1e9 together but give their weight back once answered. The first 200 slow
// ones hold 2e8, which still fits; 400 hold 4e8, which does not.
it('keeps no more calls than the memory has room for', () => {
  const { channel, state, call } = setUp();
  call('quick', 1000);
  call('slow', 200);
  expect(state.lost).toBe('');
  call('slow', 200);
  expect(state.lost).toBe('it floods the application with calls');
  channel.close(new Error('over'));
});

it('gives up a plugin whose code loops, also when nobody asks it anything', async () => {
  const { channel, state } = setUp();
  await vi.advanceTimersByTimeAsync(300_000);
  expect(state.lost).toBe('');
  // The next pulse comes at 360 seconds and waits 30 for its answer, so the loss falls at 390,
  // within the 400 that pass.
  state.isWell = false;
  await vi.advanceTimersByTimeAsync(100_000);
  expect(state.lost).toBe('it does not answer any more');
  channel.close(new Error('over'));
});

it('gives it up soon after a question that it has not answered', async () => {
  const { channel, state } = setUp();
  state.isWell = false;
  const asked = channel.sendToChild({ t: 'call', method: 'command.run', payload: { id: 'x' } });
  // The rejection comes while the timers advance, before expect handles it, and would otherwise
  // count as unhandled.
  asked.catch(() => {});
  await vi.advanceTimersByTimeAsync(30_000);
  await expect(asked).rejects.toThrow('plugin a did not answer command.run within 30 seconds');
  expect(state.lost).toBe('');
  await vi.advanceTimersByTimeAsync(5000);
  expect(state.lost).toBe('it does not answer any more');
  channel.close(new Error('over'));
});
