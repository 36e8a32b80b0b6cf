/*
 * Tests the bridge together with the real prompts, contributions and events, seen from the
 * renderer's side. Each test builds its own bridge, whose messages to the renderer are collected
 * in a list that the expectations read. Time is faked, so a wait of five minutes passes at once,
 * and promises have to be given a turn before newly shown questions can be seen.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import { createMainEvents } from '#main/core';
import type { ExtensionUiPrompt } from '#shared/ipc';
import { createAgentExtensionBridge } from './bridge.ts';

/**
 * Equals the bridge's default, which applies because setUp passes no `promptTimeoutMs`.
 */
const TIMEOUT_MS = 300_000;

function setUp({ hasWindow = true } = {}) {
  const told: { key: string; payload: unknown }[] = [];
  const contributions = createContributions();
  const events = createMainEvents();
  const bridge = createAgentExtensionBridge({
    contributions,
    events,
    logger: { app() {} },
    sendToRenderer: (key, payload) => void told.push({ key, payload }),
    hasRenderer: () => hasWindow,
  });
  // Without a `requestId` the question gets a random one, so the same question can be asked twice
  // without counting as a duplicate.
  const ask = (request: object, requestId?: string, sessionId = 's') =>
    bridge.requestUi({
      sessionId,
      extensionId: 'x',
      extensionLabel: 'Deploy',
      requestId,
      request,
    });
  const shown = () => {
    // Closings and repeated showings come under this key too, so the list is longer than the
    // number of questions.
    const prompts = told.filter(({ key }) => key === 'extensionsUiPrompt');
    return prompts.map(({ payload }) => payload as ExtensionUiPrompt);
  };
  return { bridge, contributions, events, told, ask, shown };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * Moves the clock by nothing, but lets waiting promise callbacks run, so that the next question in
 * line gets shown.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

const confirm = { kind: 'confirm', title: 'Deploy?', message: 'Now' };
const select = { kind: 'select', title: 'Where?', options: ['Kiel'] };

it("shows a session's questions one after the other, and those of others beside them", async () => {
  const { bridge, ask, shown } = setUp();
  const answers = [ask(confirm), ask(select), ask(confirm, undefined, 'other')];
  await settled();
  // The select question is missing here because it waits behind the first one of session 's'.
  expect(shown().map(({ sessionId }) => sessionId)).toEqual(['s', 'other']);
  const first = shown()[0]?.promptId ?? '';
  // The string 'true' is not the boolean, so the confirmation counts as refused. It still settles
  // the question, which is why the second response finds nothing open.
  expect(bridge.respond(first, 'true')).toBe(true);
  expect(bridge.respond(first, true)).toBe(false);
  expect(await answers[0]).toEqual({ kind: 'confirm', value: false });
  await settled();
  // The first two entries were the openings in 's' and 'other'. What follows is the closing of the
  // first question, then the opening of the one that waited.
  expect(shown().slice(2)).toMatchObject([
    { promptId: first, cancelled: true },
    { request: select },
  ]);
  bridge.respond(shown().at(-1)?.promptId ?? '', 'Kiel');
  expect(await answers[1]).toEqual({ kind: 'select', value: 'Kiel' });
});

it('dismisses what the user leaves alone, five minutes after they could see it', async () => {
  const { bridge, ask, shown } = setUp();
  const [first, second] = [ask(confirm), ask(select)];
  await vi.advanceTimersByTimeAsync(TIMEOUT_MS);
  expect(await first).toEqual({ kind: 'confirm', value: false, cancelled: true });
  // The second question's time began when the first one went, so it runs out at ten minutes and
  // has one millisecond left here.
  await vi.advanceTimersByTimeAsync(TIMEOUT_MS - 1);
  // A page that was loaded anew gets the question again.
  const before = shown().length;
  bridge.showPrompts();
  expect(shown().slice(before)).toMatchObject([{ request: select }]);
  await vi.advanceTimersByTimeAsync(1);
  expect(await second).toEqual({ kind: 'select', cancelled: true });
});

it('withdraws questions with their turn, and those that wait before they are seen', async () => {
  const { bridge, ask, shown } = setUp();
  const answers = [ask(confirm, 'a'), ask(select, 'b'), ask(select, 'c')];
  // An id is taken as long as its question is open, whether that is shown or still waiting.
  await expect(ask(confirm, 'a')).rejects.toThrow('Duplicate extension UI request');
  expect(await ask({ kind: 'cancel', requestId: 'b' })).toEqual({ kind: 'cancel' });
  // Resolves although 'a', which is ahead of it in the same session, is still unanswered.
  expect(await answers[1]).toEqual({ kind: 'select', cancelled: true });
  bridge.cancelPrompts('s');
  expect(await answers[0]).toEqual({ kind: 'confirm', value: false, cancelled: true });
  expect(await answers[2]).toEqual({ kind: 'select', cancelled: true });
  await settled();
  // Questions withdrawn while they waited are dismissed without ever being sent to the renderer.
  expect(shown().every(({ request }) => request.kind === 'confirm')).toBe(true);
});

it('asks nobody without a window, and still tells', async () => {
  const { ask, told } = setUp({ hasWindow: false });
  await expect(ask(confirm)).rejects.toMatchObject({ errorCode: 'UNSUPPORTED' });
  await ask({ kind: 'notify', message: 'Done', level: 'info' });
  await ask({ kind: 'setWorkingMessage', text: 'Deploying' });
  expect(told).toEqual([
    { key: 'toast', payload: { message: 'Deploy: Done' } },
    {
      key: 'extensionsStatus',
      payload: { sessionId: 's', extensionId: 'x', key: 'working', text: 'Deploying' },
    },
  ]);
});

it('offers the first command of each name, as long as its plugin and session are there', () => {
  const { bridge, contributions, events } = setUp();
  const run = {};
  const command = (extensionId: string) => ({ name: 'ship', extensionId, extensionLabel: 'L' });
  // Each id serves as extension, plugin and session at once. Only x belongs to `run`, so releasing
  // that takes away x and leaves y.
  for (const id of ['x', 'y']) {
    const extension = { id, pluginId: id, pluginName: id, entry: id, root: id };
    contributions.add('agentExtensions', id === 'x' ? run : {}, extension);
    bridge.publishCommands(id, [command(id)]);
  }
  expect(bridge.allCommands()).toEqual([command('x')]);
  contributions.release(run);
  expect(bridge.allCommands()).toEqual([command('y')]);
  // The plugin of y is still registered; its command goes because the session that published it
  // does.
  events.sessions.emit({ reason: 'delete', sessionId: 'y', isAnswered: true });
  expect(bridge.allCommands()).toEqual([]);
});

it("tells how a plugin's extensions do in the session that came last", () => {
  const { bridge } = setUp();
  const report = { extensionId: 'x', toolNames: ['T'], commandNames: [], agentNames: [] };
  expect(bridge.statusForPlugin(['x'])).toMatchObject({ state: 'enabled', toolNames: [] });
  bridge.publishDiagnostics('s', [], [{ ...report, state: 'error' }]);
  // Empty reports leave the former ones in place, so the error is still there afterwards.
  bridge.publishDiagnostics('s', [], []);
  expect(bridge.statusForPlugin(['x'])).toMatchObject({ state: 'error', toolNames: ['T'] });
  // Session 't' was added after 's', so its report decides, although 's' still holds the error.
  bridge.publishDiagnostics('t', [], [{ ...report, state: 'loaded' }]);
  expect(bridge.statusForPlugin(['x'])).toMatchObject({ state: 'loaded' });
});
