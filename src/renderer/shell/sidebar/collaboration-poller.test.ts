/*
 * Runs the poller of a session's collaboration summary on a fake clock. A helper starts it with a
 * scripted `read` and logs in order what it reports, and the tests move time forward to the points
 * where an answer is late, given up or asked for again.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { SessionCollaborationSummary } from '#shared/host';
import { pollSessionCollaboration } from './collaboration-poller.ts';

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

const summary = (more: Partial<SessionCollaborationSummary> = {}): SessionCollaborationSummary => ({
  sessionId: 's',
  title: 'About s',
  status: 'idle',
  createdSessions: [],
  recentExchanges: [],
  ...more,
});

/**
 * Statuses and failures go into the one list `told`, so a test checks their order as well as their
 * number.
 */
function start(read: () => Promise<SessionCollaborationSummary>, isVisible = () => true) {
  const told: string[] = [];
  const asked = vi.fn(read);
  const stop = pollSessionCollaboration({
    sessionId: 's',
    read: asked,
    onSummary: ({ status }) => told.push(status),
    onUnavailable: () => told.push('unavailable'),
    isVisible,
  });
  onTestFinished(stop);
  return { told, asked, stop };
}

/**
 * The delay runs on the fake clock too, so the answer comes only once a test has advanced time
 * that far.
 */
const after = (ms: number, answer = summary()) =>
  new Promise<SessionCollaborationSummary>((resolve) => setTimeout(() => resolve(answer), ms));

it('says that an answer is late, and takes it all the same', async () => {
  const { told } = start(() => after(7000));
  await vi.advanceTimersByTimeAsync(5000);
  expect(told).toEqual(['unavailable']);
  await vi.advanceTimersByTimeAsync(2000);
  expect(told).toEqual(['unavailable', 'idle']);
});

it('gives an answer up that does not come, and asks anew', async () => {
  const { told, asked } = start(() => after(20_000));
  // The first read is given up at 15,000 ms and the next ask follows 4000 ms later, at 19,000. The
  // first answer, due at 20,000, no longer counts.
  await vi.advanceTimersByTimeAsync(18_999);
  expect(asked).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1001);
  expect(asked).toHaveBeenCalledTimes(2);
  expect(told).toEqual(['unavailable']);
});

it('asks nothing while nobody looks, and nothing once it is stopped', async () => {
  let isVisible = false;
  const { asked, stop } = start(
    () => after(0),
    () => isVisible,
  );
  await vi.advanceTimersByTimeAsync(9999);
  expect(asked).not.toHaveBeenCalled();
  isVisible = true;
  // This passes the 10,000 ms mark, where the poller that was hidden at the start looks again.
  await vi.advanceTimersByTimeAsync(4001);
  expect(asked).toHaveBeenCalledOnce();
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toHaveBeenCalledOnce();
});

it('shows nothing of another session', async () => {
  // A wrong id is reported as soon as the answer is there, without waiting for the slow limit.
  const { told } = start(() => after(0, summary({ sessionId: 'other' })));
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toEqual(['unavailable']);
});
