import process from 'node:process';
import { run } from '../system/programs.ts';

/**
 * What the environment needs so that the browser can read the names of files. On Linux it reads them by
 * the locale, and has no path for what that does not know. A good locale stays: the browser takes the
 * language of its own words from there, too.
 */
export async function localeEnvironment(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {};
  // Tells what holds in the end, also when the environment names a locale that is not installed.
  const answer = await run('locale', ['charmap']).catch(() => undefined);
  return !answer || answer.stdout.trim() === 'UTF-8' ? {} : { LC_ALL: 'C.UTF-8' };
}
