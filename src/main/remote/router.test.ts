/*
 * Checks how remote ids are built and parsed, how a call's arguments yield a session, and how the
 * router uses that session to choose a backend.
 */
import { expect, it, vi } from 'vitest';
import { ROUTE_LOCAL } from '#main/core';
import {
  makeRemoteApprovalRequestId,
  makeRemoteSessionId,
  parseRemoteSessionId,
  sessionIdForCall,
} from './ids.ts';
import { createBackendRouter } from './router.ts';

/**
 * The colon in "a:b" shows that parsing splits at the first colon after the host key and keeps the
 * rest whole.
 */
const REMOTE = makeRemoteSessionId('box', 'a:b');
const APPROVAL = makeRemoteApprovalRequestId(REMOTE, 'p1');

it('gives back what a session id was made of', () => {
  expect(parseRemoteSessionId(REMOTE)).toEqual({ hostKey: 'box', hostSessionId: 'a:b' });
  for (const broken of ['remote:box', 'remote::a', 'remote:box:', 'box:a']) {
    expect(parseRemoteSessionId(broken)).toBeUndefined();
  }
  // A key with colons could not be told from the session id after it.
  expect(() => makeRemoteSessionId('::1', 'a')).toThrow("must not contain ':'");
});

it.each([
  ['its id', [REMOTE, 'title'], REMOTE],
  ['its id behind that of a session here', [{ sessionId: 'local', id: REMOTE }], REMOTE],
  ['a request for leave that came from it', [{ requestId: APPROVAL, decision: 'deny' }], REMOTE],
  ['nothing, though a later argument names one', ['local', REMOTE], undefined],
  ['an id that a request can not have', [{ requestId: 'local#racp-approval:p1' }], undefined],
])('finds the session of a call by %s', (_, args, expected) => {
  expect(sessionIdForCall(args)).toBe(expected);
});

it('leaves to this machine what no other one answers, and passes failures on', async () => {
  const log = vi.fn();
  const router = createBackendRouter({ log });
  const failure = new Error('no');
  // Answers once, then fails once. The "move" call between them must not get here, or it would use
  // up the failure.
  const invoke = vi.fn().mockResolvedValueOnce('answer').mockRejectedValueOnce(failure);
  router.registerBackend(REMOTE, { handles: (channel) => channel === 'rename', invoke });

  expect(await router.route('rename', [REMOTE])).toEqual({ remote: true, value: 'answer' });
  expect(await router.route('move', [REMOTE])).toBe(ROUTE_LOCAL);
  // The very same error object has to come out, not a wrapped one.
  await expect(router.route('rename', [REMOTE])).rejects.toBe(failure);
  // Only the failure is logged; falling back to this machine is not.
  expect(log).toHaveBeenCalledOnce();
  router.unregisterBackend(REMOTE);
  expect(await router.route('rename', [REMOTE])).toBe(ROUTE_LOCAL);
});
