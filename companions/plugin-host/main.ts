// Runs one plugin. The main process starts it, tells it which, and ends it.
import process from 'node:process';
import { pluginFailure } from '#shared/plugins';
import { createCalls } from './calls.ts';
import { createPlugin } from './plugin.ts';
import { openPort } from './port.ts';

/**
 * The port opens before anything else here: it takes hold of stdin and closes off signals before a
 * plugin's code can load, which happens only on `init`.
 */
const port = openPort();
const calls = createCalls(port);
const plugin = createPlugin(port, calls);

/**
 * `work` is awaited inside the `try`, so its rejection becomes an answer with `ok: false`. An
 * answer too large for `send` throws there too and takes the same way.
 */
async function answer(id: string, otherwise: string, work: Promise<unknown>): Promise<void> {
  try {
    port.send({ t: 'res', id, ok: true, value: (await work) ?? null });
  } catch (error) {
    port.send({ t: 'res', id, ok: false, error: pluginFailure(error, otherwise) });
  }
}

// `init` and `call` are started and not awaited. The plugin's code may itself wait for a `res`,
// which has to get through while its call is still open.
port.listen((message) => {
  switch (message.t) {
    case 'res':
      return calls.settle(message);
    case 'event':
      return plugin.handleHostEvent(message);
    case 'cancel':
      return calls.cancelInvocation(message);
    case 'init':
      return void answer(message.id, 'PLUGIN_LOAD_FAILED', plugin.handleInit(message));
    case 'call':
      return void answer(message.id, 'PLUGIN_CALL_FAILED', plugin.handleParentCall(message));
  }
});

/** Uncaught errors are logged, and the plugin goes on. */
const report = (what: string) => (error: unknown) =>
  port.log('error', `${what}: ${(error instanceof Error && error.stack) || error}`);
process.on('uncaughtException', report('uncaught exception'));
process.on('unhandledRejection', report('unhandled rejection'));
