/*
 * Builds the nested object that a plugin's code calls. Each name of the host API starts as a
 * member that passes its arguments on through `calls`; the entries of `own` then replace those
 * with the same name or add to them. Services, event listeners and bus handlers are kept in
 * `registries`, which the caller shares.
 */
import { hostApiNames, type PluginManifest } from '#shared/plugins';
import { record } from '#shared/values';
import { normalizeBytes } from './bytes.ts';
import { type Calls, coded } from './calls.ts';
import { isFunction, type Registries, registrationMembers } from './registries.ts';

type Member = (...args: unknown[]) => unknown;

/** Builds the global `wexa` of a plugin's code: everything that can be asked of the application. */
export function buildApi(calls: Calls, registries: Registries, manifest: PluginManifest): object {
  const { services, busHandlers, eventListeners } = registries;

  /** Members that this process answers itself, or does more for than passing on. */
  const own: [string, Member][] = [
    ['plugin.getId', () => manifest.id],
    ['plugin.getManifest', () => manifest],
    ...registrationMembers(calls, registries),

    [
      'services.register',
      (given) => {
        const { id, start, stop } = record(given) ?? {};
        if (typeof id !== 'string' || !id) throw new Error('service.id is required');
        if (!isFunction(start)) throw new Error('service.start must be a function');
        // Bound to the object given, so that methods that use `this` still work when called alone.
        // Registering starts nothing.
        services.set(id, {
          start: start.bind(given),
          stop: isFunction(stop) ? stop.bind(given) : undefined,
          isRunning: false,
        });
      },
    ],
    [
      'services.unregister',
      async (id) => {
        const service = services.get(String(id));
        // Taken out before it is stopped, so the id is free even while `stop` runs or if it fails.
        services.delete(String(id));
        if (service?.isRunning) await service.stop?.();
      },
    ],

    [
      'bus.subscribe',
      async (topic, handler) => {
        // Checked before the call, so that a wrong handler leaves no subscription behind.
        if (!isFunction(handler)) throw new Error('bus.subscribe handler must be a function');
        const answer = record(await calls.call('bus.subscribe', topic));
        const id = String(answer?.subscriptionId ?? '');
        busHandlers.set(id, handler);
        return async () => {
          // The handler goes first, so it is no longer in the map while the application is still
          // being asked.
          busHandlers.delete(id);
          await calls.call('bus.unsubscribe', id);
        };
      },
    ],
    [
      'events.on',
      (event, handler) => {
        if (!isFunction(handler)) return;
        const name = String(event);
        // A set, so the same function given twice for an event is kept once.
        const heard = eventListeners.get(name) ?? new Set();
        eventListeners.set(name, heard.add(handler));
      },
    ],
    [
      'events.off',
      (event, handler) => isFunction(handler) && eventListeners.get(String(event))?.delete(handler),
    ],

    [
      'fs.readRange',
      async (...args) => {
        const answer = record(await calls.call('fs.readRange', ...args));
        return { ...answer, bytes: normalizeBytes(answer?.bytes) };
      },
    ],
    [
      'clipboard.getHistory',
      async () => {
        const entries = await calls.call('clipboard.getHistory');
        if (!Array.isArray(entries)) return [];
        return entries.map((entry) =>
          record(entry)?.type === 'image' ? { ...entry, data: normalizeBytes(entry.data) } : entry,
        );
      },
    ],
    ...['audio.onInputFrame', 'audio.offInputFrame'].map((name): [string, Member] => [
      name,
      () => {
        throw coded('UNSUPPORTED', `host api not available: ${name}`);
      },
    ]),
  ];

  // Later entries of a map replace earlier ones, so `own` has to come second.
  const members = new Map<string, Member>([
    ...hostApiNames.map((name): [string, Member] => [name, (...args) => calls.call(name, ...args)]),
    ...own,
  ]);
  // Only what `bus.subscribe` answers can end a subscription.
  members.delete('bus.unsubscribe');

  const api: Record<string, unknown> = {};
  for (const [name, member] of members) {
    const path = name.split('.');
    const last = path.pop() ?? '';
    let place = api;
    for (const part of path) {
      // Names share their branches: `fs.readRange` becomes `api.fs.readRange`, and a new object
      // for each name would lose the members placed before.
      place[part] ??= {};
      place = place[part] as Record<string, unknown>;
    }
    place[last] = member;
  }
  return api;
}
