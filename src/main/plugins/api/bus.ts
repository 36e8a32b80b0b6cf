import {
  busTopicAllowed,
  isValidBusTopic,
  isValidBusTopicPattern,
  matchesBusTopic,
  type PluginBusMessage,
} from '#shared/plugins';
import type { PluginRun } from '../process/run.ts';
import type { Handlers, HostCall } from './handler.ts';
import { invalid, refusal } from './refusal.ts';

const LARGEST_PAYLOAD = 64 * 1024;
const MOST_SUBSCRIPTIONS = 16;
const MOST_MESSAGES = 100;
const WINDOW_MS = 10_000;

interface Subscription {
  run: PluginRun;
  pattern: string;
}

const textOf = (value: unknown) => String(value ?? '');

/** A pattern counts as it is declared; without wildcards, any declared pattern that covers it will do. */
const maySubscribe = (declared: readonly string[] | undefined | null, pattern: string) =>
  declared?.includes(pattern) ||
  (isValidBusTopic(pattern) && busTopicAllowed(declared ?? [], pattern));

/** The payload as it goes on, and no larger than its text says. */
function readPayload(payload: unknown): { value: unknown; bytes: number } {
  try {
    const text = JSON.stringify(payload ?? null);
    return { value: JSON.parse(text), bytes: Buffer.byteLength(text) };
  } catch {
    throw invalid('bus payload is not serializable');
  }
}

/**
 * Carries messages between plugins, one way: nobody waits for a reader. Both sides have declared their
 * topics, so that the user knows who talks to whom.
 */
export function createBusHandlers(now: () => number = Date.now): Handlers<'bus'> {
  /** In the order in which they were made. */
  const subscriptions = new Map<string, Subscription>();
  const readers = new WeakSet<PluginRun>();
  const windows = new WeakMap<PluginRun, { start: number; count: number }>();
  let lastId = 0;

  function refuse(call: HostCall, topic: string, errorCode: string, code: string, message: string) {
    call.audit({ ok: false, topic, errorCode });
    return refusal(code, message);
  }

  function endWith(run: PluginRun): void {
    if (readers.has(run)) return;
    readers.add(run);
    const forget = () => {
      for (const [id, subscription] of subscriptions) {
        if (subscription.run === run) subscriptions.delete(id);
      }
    };
    run.ended.addEventListener('abort', forget, { once: true });
  }

  /** Messages that are refused count as well. */
  function isTooFast(run: PluginRun): boolean {
    const time = now();
    const window = windows.get(run);
    if (!window || time - window.start >= WINDOW_MS) {
      windows.set(run, { start: time, count: 1 });
      return false;
    }
    window.count += 1;
    return window.count > MOST_MESSAGES;
  }

  return {
    'bus.publish'(call, given, payload) {
      const { run } = call;
      const topic = textOf(given);
      if (!isValidBusTopic(topic)) throw invalid(`invalid bus topic: ${topic}`);
      if (!busTopicAllowed(run.manifest.contributes?.bus?.publish ?? [], topic)) {
        const message = `topic not declared for publish: ${topic}`;
        throw refuse(call, topic, 'TOPIC_NOT_DECLARED', 'PERMISSION_DENIED', message);
      }
      const { value, bytes } = readPayload(payload);
      if (bytes > LARGEST_PAYLOAD) {
        const message = 'bus payload too large';
        throw refuse(call, topic, 'PAYLOAD_TOO_LARGE', 'INVALID_ARGUMENT', message);
      }
      if (isTooFast(run)) {
        throw refuse(call, topic, 'RATE_LIMITED', 'RATE_LIMITED', 'bus publish rate exceeded');
      }

      const at = new Date(now()).toISOString();
      const message: PluginBusMessage = { topic, from: run.id, payload: value ?? undefined, at };
      let delivered = 0;
      for (const [id, { run: reader, pattern }] of subscriptions) {
        if (reader.id === run.id || !matchesBusTopic(pattern, topic)) continue;
        if (reader.state === 'ending' || reader.state === 'gone') continue;
        reader.deliver(id, message);
        delivered += 1;
      }
      call.audit({ ok: true, topic, delivered });
      return { ok: true, delivered };
    },

    'bus.subscribe'(call, given) {
      const { run } = call;
      const pattern = textOf(given);
      if (!isValidBusTopicPattern(pattern)) throw invalid(`invalid bus topic pattern: ${pattern}`);
      if (!maySubscribe(run.manifest.contributes?.bus?.subscribe, pattern)) {
        const message = `topic not declared for subscribe: ${pattern}`;
        throw refuse(call, pattern, 'TOPIC_NOT_DECLARED', 'PERMISSION_DENIED', message);
      }
      const own = [...subscriptions.values()].filter((other) => other.run === run);
      if (own.length >= MOST_SUBSCRIPTIONS) {
        const message = 'too many bus subscriptions';
        throw refuse(call, pattern, 'LIMIT_EXCEEDED', 'LIMIT_EXCEEDED', message);
      }
      lastId += 1;
      const subscriptionId = `bus${lastId}`;
      subscriptions.set(subscriptionId, { run, pattern });
      endWith(run);
      call.audit({ ok: true, topic: pattern });
      return { subscriptionId, pattern };
    },

    'bus.unsubscribe'(call, given) {
      const id = textOf(given);
      const subscription = subscriptions.get(id);
      if (subscription?.run === call.run) {
        subscriptions.delete(id);
        call.audit({ ok: true, topic: subscription.pattern });
      }
      return { ok: true };
    },
  };
}
