/*
 * Runs the resolver against a stub host that answers with one fixed message, varied by row, and
 * checks whether it yields content and origin, nothing, or an error code.
 */
import { expect, it } from 'vitest';
import type { HostClient } from '#shared/host';
import { resolveSessionMessageInput } from './session-message.ts';

const MESSAGE = {
  id: 'm',
  sourceSessionId: 'a',
  sourceTitle: 'A',
  targetSessionId: 'b',
  kind: 'task',
  content: 'Do it',
  status: 'queued',
};

it.each([
  { sessionMessageId: undefined, outcome: undefined },
  { outcome: { content: 'Do it', origin: { messageId: 'm', kind: 'task', sourceTitle: 'A' } } },
  { sessionMessageId: ' ', outcome: 'INVALID_ARGUMENT' },
  { messageId: 'own', outcome: 'INVALID_ARGUMENT' },
  { stored: null, outcome: 'NOT_FOUND' },
  { stored: { targetSessionId: 'c' }, outcome: 'INVALID_ARGUMENT' },
  { stored: { status: 'running' }, outcome: 'CONFLICT' },
])('delivers only a message that waits for this session: %j', async (test) => {
  // The default replaces only undefined, so a null `stored` survives and makes the host answer
  // without a message. What is left in `request` overrides the fields passed below, even with an
  // undefined `sessionMessageId`.
  const { stored = {}, outcome, ...request } = test;
  const call = async () => (stored ? { message: { ...MESSAGE, ...stored } } : {});
  const result = resolveSessionMessageInput({ call } as unknown as HostClient, {
    sessionId: 'b',
    content: '',
    sessionMessageId: ' m ',
    ...request,
  });
  if (typeof outcome === 'string') {
    await expect(result).rejects.toMatchObject({ errorCode: outcome });
  } else if (outcome) await expect(result).resolves.toMatchObject(outcome);
  else await expect(result).resolves.toBeUndefined();
});
