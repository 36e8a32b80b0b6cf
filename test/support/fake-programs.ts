import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface ProgramRun {
  program: string;
  args: string[];
  input: string;
}

/**
 * Programs of the system that note how they were called and answer as told. They are the only ones
 * on PATH until `restore`.
 */
export function fakePrograms(platform: NodeJS.Platform = process.platform) {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  const log = join(folder, 'log');
  const before = { PATH: process.env.PATH, platform: process.platform };
  process.env.PATH = folder;
  Object.defineProperty(process, 'platform', { value: platform });
  return {
    add(program: string, { output = '', code = 0, readsInput = true } = {}) {
      const file = join(folder, program);
      const script = `${file}.cjs`;
      // The first line of a script names no program whose path has a blank.
      writeFileSync(file, `#!/bin/sh\nexec '${process.execPath}' '${script}' "$@"\n`);
      chmodSync(file, 0o755);
      writeFileSync(
        script,
        `const { appendFileSync, readFileSync } = require('node:fs');
const run = { program: ${JSON.stringify(program)}, args: process.argv.slice(2), input: '' };
try { if (${readsInput}) run.input = readFileSync(0, 'utf8'); } catch {}
appendFileSync(${JSON.stringify(log)}, JSON.stringify(run) + '\\n');
process.stdout.write(${JSON.stringify(output)});
process.exitCode = ${code};`,
      );
    },
    /** In the order of their ends. */
    runs(): ProgramRun[] {
      if (!existsSync(log)) return [];
      const lines = readFileSync(log, 'utf8').trimEnd().split('\n');
      return lines.map((line) => JSON.parse(line));
    },
    restore() {
      process.env.PATH = before.PATH;
      Object.defineProperty(process, 'platform', { value: before.platform });
      rmSync(folder, { recursive: true });
    },
  };
}
