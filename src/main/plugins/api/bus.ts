/*
 * Lets plugins send each other messages by topic, through one table of subscriptions that the
 * three handlers share. A publish is checked for its topic, declaration, size and rate, in this
 * order, and then handed to the matching subscriptions of other plugins before the call returns.
 * Subscriptions belong to a run of a plugin, not to its id: they go when the run ends, and a
 * reloaded plugin has to subscribe anew.
 */
import {
  type BusMessage,
  busTopicAllowed,
  isValidBusTopic,
  isValidBusTopicPattern,
  matchesBusTopic,
} from '#shared/plugins';
import { stringOf } from '#shared/values';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { apiError, invalid } from './api-error.ts';
import type { Handlers, HostCall } from './handler.ts';
import { type CallWindow, createCallRate } from './rate.ts';

/**
 * Of the payload's JSON in UTF-8, quotes and brackets included; exactly this many bytes still
 * pass.
 */
const MAX_BUS_PAYLOAD_BYTES = 64 * 1024;
const MAX_BUS_SUBSCRIPTIONS_PER_PLUGIN = 16;
const MAX_BUS_PUBLISH_PER_WINDOW = 100;
const BUS_RATE_WINDOW_MS = 10_000;

interface BusSubscription {
  run: LoadedPlugin;
  pattern: string;
}

/** Writes to the log what came of a call about a topic. */
const auditBus = (
  call: HostCall,
  member: 'publish' | 'subscribe' | 'unsubscribe',
  topic: string,
  facts: { ok: boolean; errorCode?: string; delivered?: number },
) => call.audit({ api: `plugin.bus.${member}`, topic, ...facts });

/** A pattern counts as it is declared; without wildcards, any declared pattern that covers it will do. */
const busSubscribeAllowed = (declared: readonly string[] | undefined | null, pattern: string) =>
  declared?.includes(pattern) ||
  (isValidBusTopic(pattern) && busTopicAllowed(declared ?? [], pattern));

/** The payload as it goes on, and no larger than its text says. */
function readPayload(payload: unknown): { value: unknown; bytes: number } {
  try {
    // `undefined` has no JSON text, so a missing payload goes as `null`. A function yields no text
    // either, and fails in the parse below.
    const text = JSON.stringify(payload ?? null);
    // Parsing the text again gives a copy that shares nothing with the sender's object.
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
  const subscriptions = new Map<string, BusSubscription>();
  // Runs that already have a listener for their end.
  const readers = new WeakSet<LoadedPlugin>();
  const busRateExceeded = createCallRate(
    new WeakMap<LoadedPlugin, CallWindow>(),
    MAX_BUS_PUBLISH_PER_WINDOW,
    BUS_RATE_WINDOW_MS,
    now,
  );
  let lastId = 0;

  // Drops the subscriptions of a run once it ends. One listener per run is enough, since `forget`
  // looks through the whole table at that time and so finds those added later, too.
  function endWith(run: LoadedPlugin): void {
    if (readers.has(run)) return;
    readers.add(run);
    const forget = () => {
      for (const [id, subscription] of subscriptions) {
        if (subscription.run === run) subscriptions.delete(id);
      }
    };
    run.ended.addEventListener('abort', forget, { once: true });
  }

  return {
    'bus.publish'(call, given, payload) {
      const { run } = call;
      const topic = stringOf(given);
      // Logs the refusal and returns the error for the caller to throw. The log's code can be
      // finer than the plugin's: `TOPIC_NOT_DECLARED` in the log is `PERMISSION_DENIED` to the
      // plugin.
      const refuse = (errorCode: string, code: string, message: string) => {
        auditBus(call, 'publish', topic, { ok: false, errorCode });
        return apiError(code, message);
      };
      if (!isValidBusTopic(topic)) throw invalid(`invalid bus topic: ${topic}`);
      if (!busTopicAllowed(run.manifest.contributes?.bus?.publish ?? [], topic)) {
        const message = `topic not declared for publish: ${topic}`;
        throw refuse('TOPIC_NOT_DECLARED', 'PERMISSION_DENIED', message);
      }
      const { value, bytes } = readPayload(payload);
      if (bytes > MAX_BUS_PAYLOAD_BYTES) {
        const message = 'bus payload too large';
        throw refuse('PAYLOAD_TOO_LARGE', 'INVALID_ARGUMENT', message);
      }
      // Asked last, so that calls refused above don't use up the hundred.
      if (busRateExceeded(run)) {
        throw refuse('RATE_LIMITED', 'RATE_LIMITED', 'bus publish rate exceeded');
      }

      const at = new Date(now()).toISOString();
      // A payload of `null`, like a missing one, arrives as `undefined`.
      const message: BusMessage = { topic, from: run.id, payload: value ?? undefined, at };
      let delivered = 0;
      for (const [id, { run: reader, pattern }] of subscriptions) {
        // Compared by id, so that another run of the same plugin is left out, too.
        if (reader.id === run.id || !matchesBusTopic(pattern, topic)) continue;
        if (reader.state === 'ending' || reader.state === 'gone') continue;
        reader.deliver(id, message);
        // Per subscription: a plugin with two matching patterns gets the message twice and counts
        // twice.
        delivered += 1;
      }
      auditBus(call, 'publish', topic, { ok: true, delivered });
      return { ok: true, delivered };
    },

    'bus.subscribe'(call, given) {
      const { run } = call;
      const pattern = stringOf(given);
      const refuse = (errorCode: string, code: string, message: string) => {
        auditBus(call, 'subscribe', pattern, { ok: false, errorCode });
        return apiError(code, message);
      };
      if (!isValidBusTopicPattern(pattern)) throw invalid(`invalid bus topic pattern: ${pattern}`);
      if (!busSubscribeAllowed(run.manifest.contributes?.bus?.subscribe, pattern)) {
        const message = `topic not declared for subscribe: ${pattern}`;
        throw refuse('TOPIC_NOT_DECLARED', 'PERMISSION_DENIED', message);
      }
      const own = [...subscriptions.values()].filter((other) => other.run === run);
      if (own.length >= MAX_BUS_SUBSCRIPTIONS_PER_PLUGIN) {
        const message = 'too many bus subscriptions';
        throw refuse('LIMIT_EXCEEDED', 'LIMIT_EXCEEDED', message);
      }
      // Ids are not reused after an unsubscribe, so an old one can't hit a newer subscription.
      lastId += 1;
      const subscriptionId = `bus${lastId}`;
      subscriptions.set(subscriptionId, { run, pattern });
      endWith(run);
      auditBus(call, 'subscribe', pattern, { ok: true });
      return { subscriptionId, pattern };
    },

    'bus.unsubscribe'(call, given) {
      const id = stringOf(given);
      const subscription = subscriptions.get(id);
      // An unknown id, or one of another run, changes nothing and gets the same answer as success.
      if (subscription?.run === call.run) {
        subscriptions.delete(id);
        auditBus(call, 'unsubscribe', subscription.pattern, { ok: true });
      }
      return { ok: true };
    },
  };
}
