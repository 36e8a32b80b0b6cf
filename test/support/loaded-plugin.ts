/*
 * Builds the record of a loaded plugin, and a host call made in its name, over a real temporary
 * folder that is removed when the test finishes. Both hold the same abort signal, so `end` ends
 * the run and cancels the call in one step. It has to be called while a test runs, since the
 * removal is registered with that test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { PluginManifest, PluginPermission } from '#shared/plugins';
import type { HostCall } from '../../src/main/plugins/api/handler.ts';
import type { LoadedPlugin } from '../../src/main/plugins/process/loaded-plugin.ts';
import { temporaryFolder } from './host-core.ts';

interface RunOptions extends Partial<PluginManifest> {
  granted?: PluginPermission[];
  /** The files of the plugin's folder. */
  files?: Record<string, string | Uint8Array>;
}

/** A loaded plugin without a process, for what the application does on its behalf. */
export function fakeLoadedPlugin({ granted = [], files = {}, ...manifest }: RunOptions = {}) {
  const { path: folder, remove } = temporaryFolder();
  onTestFinished(remove);
  const end = new AbortController();
  const [path, dataDir] = [join(folder, 'plugin'), join(folder, 'data')];
  const { id = 'a.one', name = 'One' } = manifest;
  mkdirSync(dataDir);
  // The manifest file is empty, as what it would say is in `run.manifest`. A `manifest.json` in
  // `files` replaces it, because the later spread wins.
  for (const [file, content] of Object.entries({ 'manifest.json': '', ...files })) {
    mkdirSync(dirname(join(path, file)), { recursive: true });
    writeFileSync(join(path, file), content);
  }
  const run = {
    id,
    path,
    dataDir,
    manifest: { ...manifest, id, name },
    permissions: new Set<string>(granted),
    ended: end.signal,
    tell: vi.fn(),
  } as unknown as LoadedPlugin;
  const call = { run, signal: end.signal, audit() {}, assertPermission() {} } as HostCall;
  return { run, call, end: () => end.abort() };
}
