/*
 * Writes small plugins into a temporary folder and runs them through a plugin runtime built on
 * utility processes. The bench turns a short description into a manifest and a main module on
 * disk, then hands that folder to the runtime. What plugins register ends up in the shared
 * contributions, from which commands and tools are looked up by name. Crashes, unloads, service
 * changes and reloads are noted as short strings in one news list.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { type Contributions, createContributions } from '#main/contributions';
import type { PluginManifest } from '#shared/plugins';
import type { Handlers } from '../../src/main/plugins/api/handler.ts';
import { createRegistrationHandlers } from '../../src/main/plugins/api/registrations.ts';
import {
  createPluginRuntime,
  type PluginRuntime,
  type PluginRuntimeServices,
} from '../../src/main/plugins/process/runtime.ts';
import { createUtilityProcesses } from '../../src/platform/chromium/system/utility-processes.ts';
import { temporaryFolder } from './host-core.ts';

/** The body of a plugin's load hook, with the global `wexa`, or all of its main module. */
export interface TestPlugin extends Partial<PluginManifest> {
  onLoad?: string;
  module?: string;
}

export interface PluginBench {
  runtime: PluginRuntime;
  contributions: Contributions;
  folder: string;
  /** The news of the runtime, such as "crash one" and "reloaded one". */
  news: string[];
  /** Writes the plugin's folder, and answers its path. */
  write(id: string, plugin: TestPlugin): string;
  /** Writes the plugin and starts it. */
  load(id: string, plugin: TestPlugin): Promise<void>;
  run(command: string): Promise<void>;
  tool(fullName: string, args?: unknown): Promise<unknown>;
  end(): Promise<void>;
}

export interface PluginBenchOptions extends Partial<Omit<PluginRuntimeServices, 'api'>> {
  /** The calls that the test's plugins make. */
  api?: Partial<Handlers>;
}

/** Runs plugins in their real processes, without the application around them. */
export function createPluginBench({
  contributions = createContributions(),
  api = createRegistrationHandlers({ contributions }),
  ...options
}: PluginBenchOptions = {}): PluginBench {
  // The plugin sources and the runtime's data share this one folder, so removing it at the end
  // clears both.
  const { path: folder, remove } = temporaryFolder();
  const processes = createUtilityProcesses();
  const news: string[] = [];
  // The caller's options are spread last, so they win over these defaults. A test that passes its
  // own onPluginCrash, for example, gets no "crash one" in the news.
  const runtime = createPluginRuntime({
    processes,
    hostEntry: join(process.cwd(), 'dist/plugin-host/plugin-host.cjs'),
    dataDir: join(folder, 'data'),
    contributions,
    api: api as Handlers,
    declared: [],
    registerDroppedFile: async () => ({ grantId: '' }),
    audit() {},
    onPluginCrash: ({ pluginId }) => news.push(`crash ${pluginId}`),
    onPluginUnload: ({ id }) => news.push(`ended ${id}`),
    onServiceChange: ({ serviceId, state }) => news.push(`${serviceId} ${state}`),
    onPluginReloaded: ({ pluginId, message }) =>
      news.push(message ? `not reloaded: ${message}` : `reloaded ${pluginId}`),
    ...options,
  });

  // The manifest's members are spread over the defaults, while onLoad and module are taken out
  // first and never reach manifest.json.
  function write(id: string, { onLoad = '', module, ...manifest }: TestPlugin): string {
    const path = join(folder, 'plugins', id);
    const content: PluginManifest = {
      id,
      name: id,
      version: '1.0.0',
      main: 'main.js',
      schemaVersion: 1,
      ...manifest,
    };
    const main = join(path, content.main);
    // The main module may lie deeper, as with main "out/main.js", so its own folder is made, and
    // the plugin's folder along with it.
    mkdirSync(dirname(main), { recursive: true });
    writeFileSync(join(path, 'manifest.json'), JSON.stringify(content));
    // A given module replaces the generated one entirely, even when it is an empty string, and
    // onLoad is then ignored.
    writeFileSync(main, module ?? `module.exports = { async onLoad() { ${onLoad} } };`);
    return path;
  }

  return {
    runtime,
    contributions,
    folder,
    news,
    write,
    async load(id, plugin) {
      await runtime.loadFromPath(write(id, plugin));
    },
    // A command that nobody has registered is passed over silently; tool likewise answers
    // undefined for an unknown name.
    async run(command) {
      await contributions.find('commands', command)?.run();
    },
    tool: async (fullName, args) => contributions.find('tools', fullName)?.execute(args, {}),
    // The folder goes last, because the runtime and its processes may use files in it until they
    // are disposed of.
    async end() {
      await runtime.disposeAll();
      processes.dispose();
      remove();
    },
  };
}
