import { afterEach, expect, it, vi } from 'vitest';
import type { Page } from '#platform';
import type { JsonRecord } from '#shared/values';
import { createPluginBench, type PluginBench } from '#test/plugin';
import type { HostCall } from '../../src/main/plugins/api/handler.ts';

let bench: PluginBench;
afterEach(() => bench.end());

it("answers a plugin's page itself, or has the plugin's code do so", async () => {
  const calls = vi.fn();
  const note = ({ tool }: HostCall, ...args: unknown[]) => void calls(tool, ...args);
  const registerDroppedFile = vi.fn(async () => ({ grantId: 'g' }));
  const api = { 'fs.stat': note, 'ui.notify': note, 'fs.writeText': note };
  bench = createPluginBench({ api, registerDroppedFile });
  await bench.load('a.b', {
    permissions: ['fs.read', 'notify'],
    module: `module.exports = { onPanelInvoke: (channel, payload) => [channel, payload.path] };`,
  });
  const run = bench.runtime.getLoaded('a.b');
  if (!run) return expect.fail();
  const page = {} as Page;
  const call = (channel: string, payload: JsonRecord = {}) =>
    bench.runtime.invokePanelBridge({ run, page, channel, payload, droppedPath: '/d' });

  expect(await call('fs.stat', { path: 'a', grantId: 5 })).toEqual({ ok: true });
  await call('ui.notify', { body: '' });
  expect(calls.mock.calls).toEqual([
    [undefined, 'a', undefined],
    [undefined, { title: 'Plugin' }],
  ]);
  await expect(call('fs.writeText', { path: 'a' })).rejects.toThrow(/missing permission: fs.write/);
  expect(await call('fs.registerDropped', { path: '/d' })).toEqual({ grantId: 'g' });
  expect(registerDroppedFile).toHaveBeenCalledWith(
    expect.objectContaining({ run, page }),
    '/d',
    '/d',
  );
  // Deleting is left to the plugin's code.
  expect(await call('fs.remove', { path: 'a' })).toEqual(['fs.remove', 'a']);
});
