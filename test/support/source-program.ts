import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

/** A TypeScript text as a program of its own, for tests that need to end or starve a process. */
export interface SourceProgram {
  start(args?: string[], options?: SpawnOptions): ChildProcess;
  /** Deletes the program's file. */
  dispose(): Promise<void>;
}

export async function createSourceProgram(source: string): Promise<SourceProgram> {
  // Packages are not bundled; from here Node.js finds them.
  const folder = await mkdtemp(join(process.cwd(), 'node_modules', '.program-'));
  const file = join(folder, 'program.mjs');
  await build({
    stdin: { contents: source, resolveDir: process.cwd(), loader: 'ts' },
    outfile: file,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node26',
    packages: 'external',
  });
  return {
    start: (args = [], options = {}) => spawn(process.execPath, [file, ...args], options),
    dispose: () => rm(folder, { recursive: true }),
  };
}
