import { realpathSync } from 'node:fs';
import { probedLoginPath } from './environment.ts';
import { type Computer, Programs } from './programs.ts';

/** npm, as a script that Node.js runs without a command shell. */
export interface Npm {
  node: string;
  script: string;
}

/**
 * Finds the user's npm, or what belongs to the one that they have chosen. Nothing where there is none,
 * or no Node.js beside it.
 */
export async function findNpm(chosen?: string, computer?: Computer): Promise<Npm | undefined> {
  const PATH = await probedLoginPath();
  const programs = new Programs(computer ?? { env: { ...process.env, ...(PATH && { PATH }) } });
  const npm = chosen ?? programs.lookOnPath('npm');
  const node =
    (npm && programs.siblingTool(npm, 'node')) ??
    (chosen ? undefined : programs.discoverNodeExecutable());
  if (!node) return undefined;
  // On systems where "npm" is no shell script, it is a link to the script itself.
  const target = npm && programs.isFile(npm) ? realpathSync(npm) : '';
  const script = target.endsWith('.js') ? target : programs.npmCliFromNode(node, 'npm');
  return script ? { node, script } : undefined;
}
