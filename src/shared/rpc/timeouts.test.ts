/*
 * Checks the waiting time that follows from a method and, for tool calls, from the tool and its
 * own time-out.
 */
import { expect, it } from 'vitest';
import { rpcTimeoutMs } from './timeouts.ts';

// Bash with 300,000 adds 120,000 for the permission and 10,000 for the answer, which makes
// 430,000. A time-out of 0 or one given as text does not count, and 2 ** 31 is cut to the longest
// timer delay.
it.each([
  ['session.list', undefined, 130_000],
  ['agent.compact', {}, 744_000],
  ['configSync.syncNow', {}, 1_800_000],
  ['tools.execute', { toolName: 'Read' }, 130_000],
  ['tools.execute', [{ toolName: 'Bash' }], 130_000],
  ['tools.execute', { toolName: 'PlatformMedia' }, 1_360_000],
  ['tools.execute', { toolName: 'GenerateImages' }, 1_110_000],
  ['tools.execute', { toolName: 'Bash' }, 190_000],
  ['tools.execute', { toolName: 'Bash', timeoutMs: 300_000 }, 430_000],
  ['tools.execute', { toolName: 'Bash', timeoutMs: '300000' }, 190_000],
  ['tools.execute', { toolName: 'plugin_x', timeoutMs: 60_000 }, 220_000],
  ['tools.execute', { toolName: 'mcp_x', timeoutMs: 0 }, 310_000],
  ['tools.execute', { toolName: 'mcp_x', timeoutMs: 2 ** 31 }, 2 ** 31 - 1],
])('%s %j waits %d ms', (method, params, timeout) => {
  expect(rpcTimeoutMs(method, params)).toBe(timeout);
});
