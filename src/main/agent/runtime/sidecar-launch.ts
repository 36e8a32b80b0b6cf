import { existsSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import type { AgentSidecar, ApplicationFolders } from '#main/children';

type Launch = ConstructorParameters<typeof AgentSidecar>[0]['launch'];

const MAX_HEAP_MIB = 2048;

/** The agent's program: the one shipped with the application, else that of a development build. */
function resolveSidecarEntry({ resourcesPath, programPath }: ApplicationFolders): string {
  const shipped = join(resourcesPath, 'agent-runtime', 'agent-sidecar.mjs');
  return existsSync(shipped) ? shipped : join(programPath, '..', 'companions', 'agent-sidecar.mjs');
}

/**
 * How the sidecar is started: by this process's own Node.js, with a limit to its memory, and with
 * trust in the certificates of the system, which a company's proxy may need.
 */
export function sidecarLaunch(folders: ApplicationFolders): Launch {
  const options = [`--max-old-space-size=${MAX_HEAP_MIB}`, '--use-system-ca'];
  return { command: process.execPath, args: [...options, resolveSidecarEntry(folders)] };
}
