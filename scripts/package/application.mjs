// The folder of an installed application, as it is on every system.
import { chmod, cp, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { APP_VERSION } from '../../src/shared/app/index.ts';
import { buildInstalled, EXTERNAL } from '../build.mjs';
import { projectRoot, runtimePackage } from '../runtime.mjs';
import { layPackages } from './packages.mjs';

/** Resources that are read at run time; the programs have the others in them. */
const RESOURCES = ['icons', 'models', 'plugins', 'skills'];

/** Named so that nobody ends the application by ending all of Node.js. */
export const RUNTIME = 'tessary-runtime';

export const runtimeName = (system) => (system.startsWith('win32') ? `${RUNTIME}.exe` : RUNTIME);

/** The program that the runtime is given, below the folder of the application. */
export const MAIN_PROGRAM = 'dist/main/main.mjs';

/** Writes the part that all systems share: the programs, and the resources that they read. */
export async function layPrograms(folder, { name, description }) {
  const files = await buildInstalled(APP_VERSION);
  await Promise.all([
    ...files.map(async ({ path, contents }) => {
      const target = join(folder, relative(projectRoot, path));
      await mkdir(dirname(target), { recursive: true });
      await writeFile(target, contents);
    }),
    ...RESOURCES.map((resource) =>
      cp(join(projectRoot, 'resources', resource), join(folder, 'resources', resource), {
        recursive: true,
      }),
    ),
  ]);
  const manifest = { name, version: APP_VERSION, description, private: true, type: 'module' };
  await writeFile(join(folder, 'package.json'), JSON.stringify(manifest));
}

/** Adds the packages of a system, and puts its runtime into `programFolder`. */
export async function laySystem(folder, programFolder, system, { devDependencies }) {
  const modules = join(folder, 'node_modules');
  const names = EXTERNAL.filter((name) => !devDependencies[name]);
  const runtime = runtimePackage(system);
  await layPackages(modules, [...names, runtime], system);
  const program = join(programFolder, runtimeName(system));
  const source = system.startsWith('win32') ? 'node.exe' : 'node';
  await mkdir(programFolder, { recursive: true });
  await rename(join(modules, runtime, 'bin', source), program);
  await chmod(program, 0o755);
  // Not every system's package has it.
  const licence = join(projectRoot, 'node_modules', runtimePackage('linux-x64'), 'LICENSE');
  await cp(licence, join(folder, `${RUNTIME}.LICENSE`));
  await rm(join(modules, runtime), { recursive: true });
}
