import { setTimeout as sleep } from 'node:timers/promises';
import type { PluginEvent } from '#shared/plugins';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';

/** What an event takes beside its data, in bytes. */
const EVENT_SIZE = 256;
/**
 * So much may be on its way at once. All else waits behind it, which may be hundreds of short messages: a
 * plugin that takes its time for each would seem to hang.
 */
const MAX_UNREAD = 64 * 1024;
const LOOK_AGAIN_MS = 5;

/**
 * Tells a plugin of its web sockets, in order and of everything. What it is too slow for waits here, so
 * that pings are answered meanwhile.
 */
export interface SocketEvents {
  tell(event: PluginEvent, facts: object, dataSize?: number): void;
  /** The bytes that wait. */
  readonly size: number;
}

/** `onChange` is told of the bytes that wait. */
export function createSocketEvents(
  run: LoadedPlugin,
  onChange: (size: number) => void,
): SocketEvents {
  // In a long list, to take the first one out would take longer than to tell it.
  const waiting = new Set<{ event: PluginEvent; facts: object; size: number }>();
  let total = 0;

  function count(size: number): void {
    total += size;
    onChange(total);
  }

  async function tellAll(): Promise<void> {
    for (const next of waiting) {
      while (run.unread > MAX_UNREAD) await sleep(LOOK_AGAIN_MS, undefined, { signal: run.ended });
      run.tell(next.event, next.facts);
      count(-next.size);
      waiting.delete(next);
    }
  }

  return {
    tell(event, facts, dataSize = 0) {
      const size = dataSize + EVENT_SIZE;
      count(size);
      // Nobody is left to be told once the plugin has ended.
      if (waiting.add({ event, facts, size }).size === 1) tellAll().catch(() => {});
    },
    get size() {
      return total;
    },
  };
}
