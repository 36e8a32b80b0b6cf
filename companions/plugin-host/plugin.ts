/*
 * Turns messages of the main process into calls of one plugin's code. `handleInit` comes first: it
 * sets the global `wexa`, through which the plugin fills the registries, and then loads the
 * module. After that `handleParentCall` picks an entry of `answers`, which finds its function in
 * the registries or among the module's exports, while `handleHostEvent` passes events on without
 * an answer. The registries, `pluginModule` and `folder` are shared by all of them. Errors of
 * calls travel back to the caller; errors of event listeners and of `onUnload` end in the log.
 */
import { join, sep } from 'node:path';
import { locatedMessage } from '#shared/errors';
import {
  type PluginHostCall,
  type PluginHostCalls,
  type PluginHostEvent,
  type PluginHostInit,
  type PluginHostMethod,
  pluginFailure,
} from '#shared/plugins';
import { buildApi } from './api.ts';
import { type Calls, coded } from './calls.ts';
import { loadPluginModule } from './load-module.ts';
import type { Port } from './port.ts';
import { createRegistries, isFunction } from './registries.ts';

const LOAD_FAILED = 'PLUGIN_LOAD_FAILED';

/** A mistake in the code. A plain `Error` is meant for its reader. */
const isMistake = (error: unknown) =>
  [TypeError, ReferenceError, RangeError, SyntaxError].some((kind) => error instanceof kind);

const wordsOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/**
 * Ties each method to its payload and its answer, so that a method added to `PluginHostMethod`
 * does not compile until `answers` has it.
 */
type Answers = {
  [Method in PluginHostMethod]: (
    payload: PluginHostCalls[Method]['payload'],
    invocationId?: string,
  ) => Promise<PluginHostCalls[Method]['answer']>;
};

/** The one plugin of this process: what its module exports and has registered. */
export interface Plugin {
  handleInit(init: PluginHostInit): Promise<{ pluginId: string }>;
  /** Does what the main process asks of the plugin's code. */
  handleParentCall(call: PluginHostCall): Promise<unknown>;
  handleHostEvent(event: PluginHostEvent): void;
}

export function createPlugin(port: Port, calls: Calls): Plugin {
  const registries = createRegistries();
  const { commands, tools, speechHandles, services, busHandlers, eventListeners } = registries;
  const log = (text: unknown) => port.log('info', text);
  // Empty until `handleInit` has run. A hook is looked up here at the moment it is needed, so
  // before loading `panel.invoke` answers `UNSUPPORTED`.
  let pluginModule: Record<string, unknown> = {};
  let folder = '';

  function registered<Entry>(
    table: ReadonlyMap<string, Entry>,
    name: string,
    what: string,
    code = 'NOT_FOUND',
  ): Entry {
    // Entries are functions or objects, so a falsy result can only mean that the name is absent.
    // The thrown code reaches the caller, which is why a tool can have one of its own.
    const entry = table.get(name);
    if (!entry) throw coded(code, `${what} not registered: ${name}`);
    return entry;
  }

  // For `tool.execute`, `session` is what the payload holds besides `name` and `args`. The tool
  // gets it as its second argument, with the `signal` from `calls.within` and `log` added. The
  // lookup happens inside `within`, so an unknown tool fails there.
  const answers: Answers = {
    async 'command.run'({ id }) {
      await registered(commands, id, 'command')();
      return { ok: true };
    },
    'tool.execute': ({ name, args, ...session }, invocationId) =>
      calls.within(invocationId, (signal) =>
        registered(tools, name, 'tool', 'TOOL_NOT_FOUND')(args, { ...session, signal, log }),
      ),
    async 'panel.invoke'({ channel, payload }) {
      const { onPanelInvoke } = pluginModule;
      if (isFunction(onPanelInvoke)) return onPanelInvoke(channel, payload);
      throw coded('UNSUPPORTED', 'plugin does not expose panel operations');
    },
    'speech.handle': async (job) => registered(speechHandles, job.protocol, 'speech adapter')(job),
    // `isRunning` is set only after `start` has resolved. A start that fails leaves it false, and
    // the service can be started again.
    async 'service.start'({ id }) {
      const service = registered(services, id, 'service');
      if (service.isRunning) return { ok: true, alreadyRunning: true };
      await service.start({ log });
      service.isRunning = true;
      return { ok: true };
    },
    // Stopping an unknown or idle service succeeds without doing anything. The flag falls before
    // `stop` is awaited, so a second request in the meantime does not run `stop` again.
    async 'service.stop'({ id }) {
      const service = services.get(id);
      if (service?.isRunning) {
        service.isRunning = false;
        await service.stop?.();
      }
      return { ok: true };
    },
    // The order matters: open calls are cancelled first, `onUnload` still finds the registrations,
    // and the tables are emptied last. A failing `onUnload` is only logged, so that the clearing
    // takes place regardless.
    async 'lifecycle.unload'() {
      calls.cancelAll('Plugin unloaded');
      try {
        if (isFunction(pluginModule.onUnload)) await pluginModule.onUnload();
      } catch (error) {
        port.log('warn', `onUnload failed: ${wordsOf(error)}`);
      }
      for (const registry of Object.values(registries)) registry.clear();
      return { ok: true };
    },
  };

  /** A listener that fails keeps the next ones from nothing; `subject` begins its line in the log. */
  async function tell(subject: string, listener: (...args: unknown[]) => unknown, args: unknown[]) {
    // The `await` catches a listener that throws as well as one whose promise rejects. Callers
    // drop the promise of `tell`, so an error let through here would become an unhandled
    // rejection.
    try {
      await listener(...args);
    } catch (error) {
      port.log('warn', `${subject}: ${wordsOf(error)}`);
    }
  }

  return {
    async handleInit({ pluginId, pluginPath, main, manifest }) {
      folder = pluginPath + sep;
      // Must come before the module is loaded, because its top-level code may already use `wexa`
      // to register something.
      Object.assign(globalThis, { wexa: buildApi(calls, registries, manifest) });
      try {
        pluginModule = await loadPluginModule(join(pluginPath, main));
        if (isFunction(pluginModule.onLoad)) await pluginModule.onLoad();
      } catch (error) {
        const { code } = pluginFailure(error, LOAD_FAILED);
        // A mistake, and no refusal: its author wants to know where.
        if (code === LOAD_FAILED) throw coded(code, locatedMessage(error, folder));
        throw error;
      }
      return { pluginId };
    },

    async handleParentCall({ method, payload, invocationId }) {
      // A plain lookup would also find inherited members: `toString` is no method of the protocol,
      // yet `answers['toString']` is a function.
      if (!Object.hasOwn(answers, method)) throw coded('UNSUPPORTED', `unknown method: ${method}`);
      const run = answers[method] as (payload: unknown, id?: string) => Promise<unknown>;
      try {
        // Without this `await`, a rejection would leave the function past the `catch` below, and
        // mistakes would go out without their place in the code.
        return await calls.outside(() => run(payload, invocationId));
      } catch (error) {
        // Errors that are no mistakes, such as those from `coded` or a plain `Error` of the
        // plugin, keep their message and code.
        if (!isMistake(error)) throw error;
        // Its author wants to know where.
        const { code } = pluginFailure(error, 'PLUGIN_CALL_FAILED');
        throw coded(code, locatedMessage(error, folder));
      }
    },

    handleHostEvent(message) {
      const args = message.event === 'bus.message' ? [message.message] : message.args;
      if (message.event === 'bus.message') {
        // A bus message goes to the one handler of its subscription and then also to listeners of
        // the event `bus.message`. If the subscription is gone, its handler is passed over
        // silently.
        const handler = busHandlers.get(message.subscriptionId);
        const { topic } = message.message;
        if (handler) void tell(`bus handler failed for ${topic}`, handler, args);
      }
      // A copy: a listener may add others, which hear of the next event.
      for (const listener of [...(eventListeners.get(message.event) ?? [])]) {
        void tell(`event handler failed for ${message.event}`, listener, args);
      }
    },
  };
}
