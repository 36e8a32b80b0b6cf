/*
 * Checks the bus with fake plugins over one set of handlers and a clock that the tests move by
 * hand. Each `start` makes a new run with its own list of heard messages, so starting the same id
 * twice stands for a reload. The handlers tell the owners of subscriptions and rates apart by the
 * run object, and several expectations rest on that.
 */
import { expect, it } from 'vitest';
import type { BusMessage, PluginBusContribution } from '#shared/plugins';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createBusHandlers } from './bus.ts';
import type { HostCall } from './handler.ts';

function bench() {
  const clock = { now: 0 };
  const handlers = createBusHandlers(() => clock.now);
  function start(id: string, bus: PluginBusContribution) {
    const heard: [string, BusMessage][] = [];
    const end = new AbortController();
    const run = {
      id,
      manifest: { contributes: { bus } },
      state: 'running',
      ended: end.signal,
      deliver: (subscription: string, message: BusMessage) =>
        void heard.push([subscription, message]),
    } as unknown as LoadedPlugin;
    const call = { run, audit() {} } as unknown as HostCall;
    // The handlers throw at once; `async` turns that into a rejection that `rejects` can wait for.
    const ask =
      (name: keyof typeof handlers) =>
      async (...args: unknown[]) =>
        handlers[name](call, ...args);
    return {
      heard,
      end: () => end.abort(),
      publish: ask('bus.publish'),
      subscribe: ask('bus.subscribe'),
      unsubscribe: ask('bus.unsubscribe'),
    };
  }
  return { clock, start };
}

it('brings a message to every other plugin that listens, as plain data', async () => {
  const { start } = bench();
  const both = { publish: ['chat.message'], subscribe: ['chat.**'] };
  const [one, two] = [start('one', both), start('two', both)];
  for (const pattern of ['chat.**', 'chat.message', 'chat.**']) await two.subscribe(pattern);
  await one.subscribe('chat.**');

  // The map turns into `{}` as JSON, so its million characters don't count towards the size limit.
  const payload = { text: 'hi', sent: new Date(0), hidden: new Map([['size', 'x'.repeat(1e6)]]) };
  // Counts subscriptions, not plugins: `two` holds three, the repeated pattern included, and the
  // sender's own is passed over.
  expect(await one.publish('chat.message', payload)).toEqual({ ok: true, delivered: 3 });
  expect(one.heard).toEqual([]);
  expect(two.heard.map(([id]) => id)).toEqual(['bus1', 'bus2', 'bus3']);
  expect(two.heard[0]?.[1]).toEqual({
    topic: 'chat.message',
    from: 'one',
    payload: { text: 'hi', sent: '1970-01-01T00:00:00.000Z', hidden: {} },
    at: '1970-01-01T00:00:00.000Z',
  });

  // `bus1` belongs to `two`, so this removes nothing. With `bus2` gone, `bus1` and `bus3` remain.
  await one.unsubscribe('bus1');
  await two.unsubscribe('bus2');
  expect(await one.publish('chat.message')).toMatchObject({ delivered: 2 });
  // `state` stays `running` here, so the zero comes from the subscriptions being removed on abort.
  two.end();
  expect(await one.publish('chat.message')).toMatchObject({ delivered: 0 });
});

it('keeps plugins to the topics that they have declared', async () => {
  const { start } = bench();
  const { publish, subscribe } = start('one', { publish: ['a.b'], subscribe: ['chat.**'] });
  const cycle: unknown[] = [];
  cycle.push(cycle);
  const refused: [Promise<unknown>, string][] = [
    [publish('a..b'), 'invalid bus topic: a..b'],
    [publish('a.c'), 'topic not declared for publish: a.c'],
    [publish('a.b', cycle), 'bus payload is not serializable'],
    [publish('a.b', 'é'.repeat(32768)), 'bus payload too large'],
    [subscribe('**.a'), 'invalid bus topic pattern: **.a'],
    [subscribe('chat.*'), 'topic not declared for subscribe: chat.*'],
    [start('two', {}).subscribe('chat.a'), 'topic not declared for subscribe: chat.a'],
  ];
  for (const [call, message] of refused) await expect(call).rejects.toThrow(message);
  // Two bytes a letter and two quotes: 32767 letters make 65536 bytes, exactly the limit, while
  // 32768 make 65538.
  await publish('a.b', 'é'.repeat(32767));
  for (let count = 0; count < 16; count++) await subscribe('chat.a');
  await expect(subscribe('chat.a')).rejects.toThrow('too many bus subscriptions');
});

it('lets a plugin publish a hundred times in ten seconds, and anew once it is reloaded', async () => {
  const { start, clock } = bench();
  const { publish } = start('one', { publish: ['a'] });
  for (let count = 0; count < 100; count++) await publish('a');
  clock.now = 9999;
  await expect(publish('a')).rejects.toThrow('bus publish rate exceeded');
  // The new run has a count of its own, though the clock still stands at 9999.
  expect(await start('one', { publish: ['a'] }).publish('a')).toMatchObject({ ok: true });
  clock.now = 10_000;
  expect(await publish('a')).toEqual({ ok: true, delivered: 0 });
});
