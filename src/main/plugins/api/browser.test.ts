/*
 * Checks how the browser handlers turn a plugin's call into arguments and a tab for the browser.
 * `bench` builds the handlers over a mock browser, and `ask` calls one of them with the page or
 * tool that the bench was given. The tests then read from the mocks what reached the browser.
 */
import { expect, it, vi } from 'vitest';
import type { Page } from '#platform';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createBrowserHandlers, type PluginBrowser } from './browser.ts';
import type { Handlers, HostCall } from './handler.ts';

function bench(id: string, page?: Page, tool?: { sessionId: string }) {
  const browser = {
    navigate: vi.fn(async () => null),
    action: vi.fn(),
    fill: vi.fn(),
    cdpCommand: vi.fn(),
  };
  const handlers = createBrowserHandlers(browser as unknown as PluginBrowser);
  const { call } = fakeLoadedPlugin({ id });
  const ask = (name: keyof Handlers<'browser'>, ...args: unknown[]) =>
    handlers[name]({ ...call, page, tool } as HostCall, ...args);
  return { browser, ask };
}

it('lets only the pages of our own browser plugin choose a tab', async () => {
  const tab = { sessionId: 'chat', tabId: '2' };
  const page = {} as Page;
  // Choosing takes both the plugin's id and a page: with either missing, the ids are dropped and
  // an empty tab is handed on.
  for (const [id, from, chosen] of [
    ['wexa.browser', page, tab],
    ['wexa.browser', undefined, {}],
    ['a.one', page, {}],
  ] as const) {
    const { browser, ask } = bench(id, from);
    await ask('browser.navigate', { url: 'https://example.com', ...tab });
    expect(browser.navigate).toHaveBeenCalledWith({ url: 'https://example.com' }, chosen);
  }
});

it('takes arguments one by one and as an object, and no action that it does not know', async () => {
  const { browser, ask } = bench('a.one');
  await ask('browser.fill', 'e1', 'text');
  await ask('browser.fill', { uid: 'e1', text: 'text' });
  expect(browser.fill.mock.calls).toEqual([
    ['e1', 'text', {}],
    ['e1', 'text', {}],
  ]);
  // `close` is not among the known actions: the handler returns without an error, and the mock
  // sees `back` alone.
  await ask('browser.action', 'close');
  await ask('browser.action', { action: 'back' });
  expect(browser.action.mock.calls).toEqual([['back', {}]]);
  await ask('browser.cdp', 'DOM.enable', { depth: 1 });
  expect(browser.cdpCommand).toHaveBeenCalledWith('DOM.enable', { depth: 1 }, {});
});

it('keeps the agent to the pages of its own session', async () => {
  const { browser, ask } = bench('a.one', undefined, { sessionId: 'chat' });
  // `browser.fill` doesn't look at a third argument, so the tab named here has no effect; the
  // session comes from the tool.
  await ask('browser.fill', 'e1', 'text', { sessionId: 'other', tabId: '2' });
  expect(browser.fill).toHaveBeenCalledWith('e1', 'text', { sessionId: 'chat' });
});
