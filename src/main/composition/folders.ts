import { dirname, join } from 'node:path';
import type { ApplicationFolders } from '#main/children';
import type { RendererPage } from '#main/shell';

/** The folders with the bundled programs, pages and scripts. */
export interface BundledFiles extends ApplicationFolders {
  renderer: RendererPage;
  /** The program that runs a plugin. It may read all that lies beside it. */
  pluginHost: string;
  /** The script that gives plugins' pages their bridge. */
  pluginPageBridge: string;
}

/** `programs` is the folder that the build writes; `resourcesPath` what is shipped unchanged. */
export function bundledFiles(
  programs: string,
  resourcesPath: string,
  env: NodeJS.ProcessEnv,
): BundledFiles {
  return {
    resourcesPath,
    programPath: join(programs, 'main'),
    pluginHost: join(programs, 'plugin-host', 'plugin-host.cjs'),
    pluginPageBridge: join(programs, 'bridge', 'plugin-page.js'),
    renderer: {
      bridge: join(programs, 'bridge', 'main-window.js'),
      file: join(programs, 'renderer', 'index.html'),
      developmentAddress: env.TESSARY_PAGE_ADDRESS,
    },
  };
}

/** The folder of the build, seen from the main process's own program. */
export const programsFolder = (mainProgram: string) => dirname(dirname(mainProgram));
