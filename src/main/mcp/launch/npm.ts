import { probedLoginPath } from './environment.ts';
import { type Computer, Programs } from './programs.ts';

/** How npm is started, without a command shell. */
export interface NpmTool {
  command: string;
  /** Stand before those of npm itself. */
  args: string[];
  /** The folder of the command comes first: its Node.js lies there. */
  env: { PATH: string };
}

/**
 * Finds the user's npm, or what belongs to the one that they have chosen. Nothing where there is none.
 */
export async function findNpm(chosen?: string, computer?: Computer): Promise<NpmTool | undefined> {
  const login = await probedLoginPath();
  const programs = new Programs(
    computer ?? { env: { ...process.env, ...(login && { PATH: login }) } },
  );
  const { dirname, delimiter } = programs.rules;
  const toolFor = (command: string, args: string[]): NpmTool => {
    const folders = [dirname(command), programs.hostValue('PATH')].filter(Boolean);
    return { command, args, env: { PATH: folders.join(delimiter) } };
  };

  const npm = chosen ?? programs.lookOnPath('npm');
  const target = npm && programs.isFile(npm) ? programs.realpath(npm) : '';
  const node =
    (npm && programs.siblingTool(npm, 'node')) ??
    (chosen ? undefined : programs.discoverNodeExecutable());
  if (node) {
    // On systems where "npm" is no shell script, it is a link to the script itself.
    const script = target.endsWith('.js') ? target : programs.npmCliFromNode(node, 'npm');
    if (script) return toolFor(node, [script]);
  }
  // That of a version manager is a program of its own, which looks for the right Node.js itself. The
  // others of Windows are scripts of a command shell.
  const isProgram = !programs.isWindows || /\.exe$/i.test(target);
  return npm && target && isProgram ? toolFor(npm, []) : undefined;
}
