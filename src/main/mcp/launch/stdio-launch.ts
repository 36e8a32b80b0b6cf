import { type Computer, Programs } from './programs.ts';

/** How a server's program is started. */
export interface McpStdioLaunch {
  command: string;
  args: string[];
  env: Record<string, string>;
  /** Windows opens no console for it. */
  windowsHide?: true;
  /** The arguments are quoted already, for the command interpreter of Windows. */
  windowsVerbatimArguments?: true;
}

type Start = Pick<McpStdioLaunch, 'command' | 'args'> & {
  /** A program whose folder leads on PATH, so that what the server starts is of the same kind. */
  first?: string;
};

const NODE_LAUNCHERS: readonly string[] = ['node', 'npm', 'npx', 'pnpm', 'yarn'];
const UV_LAUNCHERS: readonly string[] = ['uv', 'uvx'];

/** "npx" for every way in which a system writes it. */
const launcherName = (command: string) =>
  (command.split(/[\\/]/).at(-1) ?? '').toLowerCase().replace(/\.(?:cmd|bat|exe|ps1)$/, '');

function startNode(programs: Programs, name: string, args: string[]): Start | undefined {
  const node = programs.discoverNodeExecutable();
  if (!node) return undefined;
  if (name === 'node') return { command: node, args, first: node };
  if (name === 'npm' || name === 'npx') {
    const script = programs.npmCliFromNode(node, name);
    if (script) return { command: node, args: [script, ...args], first: node };
  }
  const beside = programs.siblingTool(node, name);
  if (beside) return { command: beside, args, first: node };
  const found = programs.lookOnPath(name);
  return found ? { command: found, args, first: node } : undefined;
}

function startUv(programs: Programs, name: string, args: string[]): Start | undefined {
  const uv = programs.discoverUvExecutable();
  if (!uv) return undefined;
  if (name === 'uv') return { command: uv, args, first: uv };
  const uvx = programs.siblingTool(uv, 'uvx');
  if (uvx && !isCmdShim(uvx)) return { command: uvx, args, first: uv };
  return { command: uv, args: ['tool', 'run', ...args], first: uv };
}

function findStart(programs: Programs, command: string, args: string[]): Start {
  // A whole path means this very program, also where it is an older Node.js.
  if (programs.rules.isAbsolute(command) && programs.isFile(command)) {
    return { command, args, first: command };
  }
  const name = launcherName(command);
  if (NODE_LAUNCHERS.includes(name)) {
    const start = startNode(programs, name, args);
    if (start) return start;
  }
  if (UV_LAUNCHERS.includes(name)) {
    return startUv(programs, name, args) ?? { command, args };
  }
  const found = programs.lookOnPath(name);
  return found ? { command: found, args, first: found } : { command, args };
}

function withToolPath(
  env: Record<string, string>,
  program: string,
  { isWindows, rules }: Programs,
): Record<string, string> {
  const folder = rules.dirname(program);
  const entries = (env.PATH ?? env.Path ?? '').split(rules.delimiter).filter(Boolean);
  const plain = (path: string) => (isWindows ? path.toLowerCase() : path);
  const isKnown = entries.some((entry) => plain(entry) === plain(folder));
  const PATH = (isKnown ? entries : [folder, ...entries]).join(rules.delimiter);
  return { ...env, PATH, ...(isWindows && env.Path !== undefined && { Path: PATH }) };
}

const isCmdShim = (path: string) => /\.(?:cmd|bat)$/i.test(path);

/** One argument as the command interpreter of Windows passes it on. */
export function quoteWindowsCmdArg(argument: string): string {
  if (argument !== '' && !/[\s"&<>()^|%!]/.test(argument)) return argument;
  const inner = argument
    // Nothing escapes this sign there. "%cd:~,%" is an empty text, before which it stands for
    // itself.
    .replaceAll('%', '%%cd:~,%')
    .replaceAll('"', '""')
    // Before the closing quote, a single one would take it for a part of the text.
    .replace(/(?<!\\)\\+$/, '$&$&');
  return `"${inner}"`;
}

function wrapCmdShim(programs: Programs, launch: McpStdioLaunch): McpStdioLaunch {
  const root = programs.hostValue('SystemRoot') ?? 'C:\\Windows';
  const line = [launch.command, ...launch.args].map(quoteWindowsCmdArg).join(' ');
  return {
    command: programs.hostValue('ComSpec') ?? programs.rules.join(root, 'System32', 'cmd.exe'),
    args: ['/d', '/s', '/c', `"${line}"`],
    env: launch.env,
    windowsHide: true,
    windowsVerbatimArguments: true,
  };
}

/**
 * Turns a server's command into a program that can be started: people write "npx", and mean the
 * Node.js that their terminal knows. What is not found stays as it is, and fails when it starts.
 */
export function resolveMcpStdioLaunch(
  command: string,
  args: string[],
  env: Record<string, string>,
  computer?: Computer,
): McpStdioLaunch {
  const programs = new Programs(computer);
  const { first, ...start } = findStart(programs, command.trim(), args);
  const launch = { ...start, env: first ? withToolPath(env, first, programs) : env };
  if (!programs.isWindows) return launch;
  return isCmdShim(launch.command)
    ? wrapCmdShim(programs, launch)
    : { ...launch, windowsHide: true };
}
