/*
 * Checks what the renderer's api sends over the window bridge and what it makes of answers,
 * failures and pushes. Each test but the last installs a test bridge, which records calls, answers
 * through the handlers it is given and can push events. The last one takes the bridge away.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { SessionRecord } from '#shared/chat';
import { installWindowBridge } from '#test/window-bridge';
import { extensionRequests } from './extensions.ts';
import { api } from './index.ts';

// Undoes stubbed globals, so that a bridge removed in one test is not missing in the next.
afterEach(() => vi.unstubAllGlobals());

// Each row gives the exact arguments that must arrive. Empty values differ by call: fsRead leaves
// out an empty type, while getAgentInstructions sends an empty path and leaves out only a missing
// one.
it.each<[name: string, call: () => Promise<unknown>, sent: unknown[]]>([
  [
    'no argument of an event handler',
    () => (api.getVersion as (event: string) => Promise<unknown>)('click'),
    [],
  ],
  ['a default', () => api.searchSessions('x'), [{ query: 'x', offset: 0 }]],
  ['a default for each', () => extensionRequests.marketSearch(), [{ query: '', category: '' }]],
  ['false', () => extensionRequests.marketRefresh(false), [{ force: false }]],
  ['the project itself', () => api.fsList(), [{ path: '' }]],
  ['no empty type', () => api.fsRead('a', ''), [{ path: 'a' }]],
  ['nothing', () => api.getAgentInstructions(), [{}]],
  ['an empty path', () => api.getAgentInstructions(''), [{ projectPath: '' }]],
  ['no empty id', () => api.pendingPlans(''), [{}]],
  [
    'what the options say',
    () => extensionRequests.removeMcpServer('a', { level: 'global' }),
    [{ id: 'a', level: 'global' }],
  ],
  ['two arguments', () => api.renameSession('a', 'b'), ['a', 'b']],
])('sends %s', async (_, call, sent) => {
  const { calls } = installWindowBridge();
  // No handlers are installed, so the call may reject; only what was sent counts here.
  await call().catch(() => {});
  // Drops the first entry of each recorded call and compares the rest, which also proves that
  // there was exactly one call.
  expect(calls.map(([, ...args]) => args)).toEqual([sent]);
});

it('fails with the code and the details of the main process', async () => {
  const details = { retriable: true, networkCode: 'ECONNRESET' };
  installWindowBridge({
    agentPrompt() {
      throw Object.assign(new Error('offline'), { errorCode: 'NETWORK_ERROR', data: details });
    },
  });
  const failure = await api.prompt({ sessionId: 's', content: 'x' }).catch((error) => error);
  // The bridge's errorCode arrives as code and its data as details, which stays one nested object
  // instead of being spread over the error.
  expect(failure).toMatchObject({ message: 'offline', code: 'NETWORK_ERROR', details });
  expect(failure).not.toHaveProperty('retriable');
  // The bridge was given no handler for this call.
  await expect(api.listPlugins()).rejects.toMatchObject({ code: 'UNSUPPORTED' });
});

it('brings the records of older versions up to date', async () => {
  // An older record has the mode 'chat' and no source. The list turns the mode into 'plan' and
  // fills in 'desktop'.
  const older = { id: 's', mode: 'chat' } as unknown as SessionRecord;
  installWindowBridge({
    sessionList: () => ({ sessions: [older] }),
    sessionGet: ({ id }) => ({ session: id === 's' ? (older as never) : undefined }),
  });
  expect((await api.listSessions()).sessions).toEqual([
    { id: 's', source: 'desktop', mode: 'plan' },
  ]);
  // A single session gets the new mode but no source, and one that is not found becomes null
  // instead of undefined.
  expect((await api.getSession('s')).session).toEqual({ id: 's', mode: 'plan' });
  expect((await api.getSession('t')).session).toBeNull();
});

it('refuses wrong settings before it sends them', async () => {
  const { calls } = installWindowBridge();
  await expect(api.setSettings({ fontScale: 9 })).rejects.toThrow('fontScale is invalid');
  expect(calls).toEqual([]);
});

it('hears pushes until it is told to stop', () => {
  const { push } = installWindowBridge();
  const heard = vi.fn();
  const stop = api.onTraySessionActivated(heard);
  // The empty id is dropped, whereas null is passed on as a value of its own.
  for (const sessionId of ['', null, 's'] as const) push('traySessionActivated', { sessionId });
  stop();
  push('traySessionActivated', { sessionId: 't' });
  expect(heard.mock.calls).toEqual([[null], ['s']]);
});

it('does nothing without a bridge', async () => {
  vi.stubGlobal('wexaDesktop', undefined);
  // Subscribing must still return a function that can be called, even with nothing to unsubscribe
  // from.
  api.onAgentEvent(() => {})();
  expect(api.getDroppedFilePath({})).toBeNull();
  await expect(api.getVersion()).rejects.toThrow('bridge unavailable');
});
