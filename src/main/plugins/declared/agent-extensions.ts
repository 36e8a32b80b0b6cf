/*
 * Enters the agent extension modules that a plugin's manifest lists into the contributions, after
 * checking the permission once for the whole list. Each path must lead to a real file within the
 * plugin's folder; one that doesn't is logged and skipped while the others go on.
 */
import { realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Contributions } from '#main/contributions';
import { pathIsWithin } from '#node/files';
import { CONTRIBUTION_KINDS } from '#shared/plugins';
import { type Audit, createSkipped } from '../api/audit.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

/** A file of the plugin, free of links; nothing for one that is missing or lies elsewhere. */
async function findFile(run: LoadedPlugin, path: string): Promise<string | undefined> {
  // Links are resolved before the test for the folder. Testing the joined path instead would let a
  // link inside the plugin lead to a file outside it.
  const file = await realpath(join(run.path, path)).catch(() => undefined);
  const isInside = file !== undefined && pathIsWithin(run.path, file);
  return isInside && (await stat(file)).isFile() ? file : undefined;
}

/** Names the modules of plugins that the agent loads into its own process. */
export function createAgentExtensionRegistration(options: {
  contributions: Contributions;
  audit: Audit;
}) {
  const { contributions, audit } = options;
  const skipped = createSkipped(audit, 'agentExtensions');
  const { permission } = CONTRIBUTION_KINDS.agentExtensions;

  return async function registerAgentExtensions(run: LoadedPlugin): Promise<void> {
    const declared = run.manifest.contributes?.agentExtensions ?? [];
    if (declared.length === 0) return;
    if (!run.permissions.has(permission)) {
      return skipped(run, 'PERMISSION_DENIED', { count: declared.length });
    }
    const { id: pluginId, path: root } = run;
    for (const path of declared) {
      const entry = await findFile(run, path.trim());
      // The plugin may have ended while the file was looked up. Throwing here stops the loop
      // before anything is added or logged for it.
      run.ended.throwIfAborted();
      if (!entry) skipped(run, 'NOT_FOUND');
      else {
        const pluginName = run.manifest.name;
        contributions.add('agentExtensions', run, { id: entry, pluginId, pluginName, entry, root });
      }
    }
  };
}
