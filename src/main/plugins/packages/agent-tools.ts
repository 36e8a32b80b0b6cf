import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type HostProxy, type LocalToolHandler, toolRefusal } from '#main/children';
import { pathIsWithin } from '#node/files';
import { messageOf } from '#shared/errors';
import type { DesktopTool } from '#shared/tools';
import { record, trimmed } from '#shared/values';
import { check } from './check.ts';
import { formatCheck } from './findings.ts';
import { pack } from './pack.ts';
import { scaffold } from './scaffold.ts';
import { isTemplateName, TEMPLATE_NAMES } from './templates/features.ts';

/** The parts of the desktop that the agent's tools for writing plugins use. */
export interface PluginDevServices {
  /** The project of a session; null when it has none. */
  resolveWorkspace(sessionId: string): Promise<string | null>;
  /** Takes the folder up as a plugin, and runs it: now, and again whenever its files change. */
  loadPlugin(path: string): Promise<void>;
}

/** The real place of a path, also when it is still to be made. */
const placeOf = (path: string): Promise<string> =>
  realpath(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' || dirname(path) === path) throw error;
    return placeOf(dirname(path));
  });

/** The folder that a call names, which has to lie in the session's project. */
async function resolveTarget(
  { resolveWorkspace }: PluginDevServices,
  { sessionId, args }: { sessionId: string; args: unknown },
): Promise<string> {
  const directory = trimmed(record(args)?.directory);
  if (!directory) throw new Error('`directory` is required.');
  const root = await resolveWorkspace(sessionId);
  if (!root) throw new Error('no workspace is open.');
  const folder = join(root, directory.replace(/^[\\/]+/, ''));
  // A link in the project may lead anywhere.
  const isInside =
    pathIsWithin(root, folder) && pathIsWithin(await realpath(root), await placeOf(folder));
  if (isInside) return folder;
  throw new Error(
    `"${directory}" resolves outside the workspace. Use a path inside the open project.`,
  );
}

const answer = (...lines: string[]) => ({
  ok: true,
  content: lines.filter(Boolean).join('\n'),
});

/** The tools themselves. One that throws is refused with its name in front. */
function createTools(services: PluginDevServices) {
  return {
    async PluginScaffold(call) {
      const { template: wanted, id, name } = record(call.args) ?? {};
      const template = trimmed(wanted) ?? '';
      if (!isTemplateName(template)) {
        throw new Error(`\`template\` must be one of ${TEMPLATE_NAMES.join(', ')}.`);
      }
      const folder = await resolveTarget(services, call);
      const made = await scaffold({ dir: folder, template, id: trimmed(id), name: trimmed(name) });
      const note = await services.loadPlugin(made.dir).then(
        () => 'It is loaded as a development plugin and hot-reloads on save.',
        (error) =>
          `The files are written, but loading it failed: ${messageOf(error)}. Fix the plugin and load it from the plugins page.`,
      );
      return answer(
        `Created ${made.id} (${made.name}) from the ${template} template in ${made.dir}.`,
        `Files: ${made.files.join(', ')}. ${note}`,
      );
    },

    async PluginCheck(call) {
      const result = await check(await resolveTarget(services, call));
      const found = formatCheck(result);
      if (!result.ok) return toolRefusal(`PluginCheck failed for ${result.dir}.\n${found}`);
      const passed = `PluginCheck passed for ${result.manifest?.id ?? result.dir}`;
      return answer(
        `${passed}: ${result.fileCount} file(s) would be packaged.`,
        found || 'No warnings.',
      );
    },

    async PluginPack(call) {
      const packed = await pack(await resolveTarget(services, call));
      const facts = `${packed.byteLength} bytes, ${packed.fileCount} files, sha256 ${packed.shasum}`;
      return answer(
        `Packaged ${packed.fileName} (${facts}) at ${packed.packagePath}. Install it from the plugins page.`,
        formatCheck(packed.check),
      );
    },
  } satisfies { [Name in DesktopTool]?: LocalToolHandler };
}

export type PluginDevTool = keyof ReturnType<typeof createTools>;

/** Gives the agent its tools for writing plugins. */
export function registerPluginDevTools(
  sidecar: Pick<HostProxy, 'setLocalTool'>,
  services: PluginDevServices,
): void {
  for (const [name, run] of Object.entries<LocalToolHandler>(createTools(services))) {
    sidecar.setLocalTool(name, async (call) => {
      try {
        return await run(call);
      } catch (error) {
        return toolRefusal(`${name}: ${messageOf(error)}`);
      }
    });
  }
}
