/*
 * Runs "check" or "pack" on a plugin's folder from a terminal, prints the findings and sets the
 * exit code. run picks the command, and the boolean of runCheck or runPack becomes 0 or 1.
 * Whatever throws on the way ends in the catch at the bottom, as a short message and the code 1.
 */
import { relative } from 'node:path';
import process from 'node:process';
import { parseArgs } from 'node:util';
import { messageOf } from '#shared/errors';
import { check } from './check.ts';
import { formatCheck } from './findings.ts';
import { pack } from './pack.ts';

/*
 * The command "wexa-plugin", with which authors check and pack their plugins in a terminal.
 */

const USAGE = `Usage:
  wexa-plugin check [folder]                 tells what is wrong with a plugin
  wexa-plugin pack [folder] [--out folder]   writes its package, by default into its folder "dist"`;

/**
 * Keeps a missing or unknown command apart from a plugin that fails, which gives 1.
 */
const WRONG_USAGE = 2;

async function runCheck(dir: string): Promise<boolean> {
  const result = await check(dir);
  const found = formatCheck(result);
  if (found) console.log(`${found}\n`);
  const size = `${result.fileCount} files, ${result.totalBytes} bytes`;
  console.log(
    result.ok ? `${result.manifest?.id} can be packed: ${size}.` : 'Mend the errors first.',
  );
  return result.ok;
}

async function runPack(dir: string, outDir: string | undefined): Promise<boolean> {
  const packed = await pack(dir, { outDir });
  const found = formatCheck(packed.check);
  if (found) console.log(`${found}\n`);
  // An empty first path means the current working directory, so the package is shown as seen from
  // there.
  console.log(
    `${relative('', packed.packagePath)}: ${packed.fileCount} files, ${packed.byteLength} bytes`,
  );
  console.log(`sha256 ${packed.shasum}`);
  // Reached only when pack didn't throw; a failure skips the lines above and ends in the catch.
  return true;
}

async function run(args: string[]): Promise<number> {
  const options = { out: { type: 'string' }, help: { type: 'boolean', short: 'h' } } as const;
  // Throws for options that aren't listed.
  const { positionals, values } = parseArgs({ args, options, allowPositionals: true });
  // "check" alone takes the current folder; "check a b" is refused for its "b".
  const [command, dir = '.', ...others] = positionals;
  if (values.help) {
    console.log(USAGE);
    return 0;
  }
  if (others.length > 0) throw new TypeError(`unexpected: ${others.join(' ')}`);
  if (command === 'check') return (await runCheck(dir)) ? 0 : 1;
  if (command === 'pack') return (await runPack(dir, values.out)) ? 0 : 1;
  console.error(USAGE);
  return WRONG_USAGE;
}

try {
  // Sets the code and doesn't call process.exit, which could cut off output that is still being
  // written.
  process.exitCode = await run(process.argv.slice(2));
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
}
