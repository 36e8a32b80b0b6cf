import { run } from './programs.ts';

/** The arguments that run a JavaScript automation script with `data` as its one argument. */
export function automationArguments(script: string, data: unknown): string[] {
  return ['-l', 'JavaScript', '-e', script, JSON.stringify(data)];
}

/**
 * macOS: runs a script whose function `run([json])` finds `data` in its argument, and answers what
 * that function returned. The script is a constant of ours; the data is never part of it.
 */
export async function osascript(script: string, data: unknown): Promise<string> {
  const { code, stdout, stderr } = await run('osascript', automationArguments(script, data));
  if (code !== 0) throw new Error(stderr.trim() || `osascript ended with ${code ?? 'a signal'}`);
  return stdout.replace(/\n$/, '');
}
