import { existsSync, lstatSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import {
  COMMAND_SHELL_IDS,
  type CommandShellCatalog,
  type CommandShellId,
  type CommandShellOption,
  commandShellDialect,
  defaultCommandShellForPlatform,
} from '#shared/shells';

/** The facts of a machine that decide which shells there are. */
export interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  exists(path: string): boolean;
}

/** A program from the store of Windows is a link that can be started, and not followed. */
function isStoreLink(path: string): boolean {
  try {
    return process.platform === 'win32' && lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

const THIS_MACHINE: Machine = {
  platform: process.platform,
  env: process.env,
  exists: (path) => existsSync(path) || isStoreLink(path),
};

const LABELS: Record<CommandShellId, string> = {
  'windows-powershell': 'Windows PowerShell',
  'windows-pwsh': 'PowerShell 7',
  cmd: 'Command Prompt',
  'git-bash': 'Git Bash',
  bash: 'Bash',
};

/** Places for a shell's program, the likeliest first. */
function candidates(id: CommandShellId, { env, platform }: Machine): string[] {
  const onPath = (program: string) =>
    (env.PATH ?? env.Path ?? '')
      .split(delimiter)
      .filter(Boolean)
      .map((folder) => join(folder, program));
  const windows = env.SystemRoot ?? 'C:\\Windows';
  const programs = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(
    (folder) => folder !== undefined,
  );
  if ((platform === 'win32') === (id === 'bash')) return [];
  switch (id) {
    case 'windows-powershell':
      return [join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')];
    case 'windows-pwsh':
      return [
        ...onPath('pwsh.exe'),
        ...programs.map((folder) => join(folder, 'PowerShell', '7', 'pwsh.exe')),
      ];
    case 'cmd':
      return [env.ComSpec ?? join(windows, 'System32', 'cmd.exe')];
    case 'git-bash':
      return [
        ...programs.map((folder) => join(folder, 'Git', 'bin', 'bash.exe')),
        ...programs.map((folder) => join(folder, 'Programs', 'Git', 'bin', 'bash.exe')),
        // Git's own folder on the path is "cmd", beside "bin".
        ...onPath('git.exe').map((git) => join(git, '..', '..', 'bin', 'bash.exe')),
      ];
    case 'bash':
      return [...onPath('bash'), '/bin/bash', '/usr/bin/bash', '/usr/local/bin/bash'];
  }
}

/** The program of a shell, or nothing when this machine lacks it. */
export function findShell(id: CommandShellId, machine = THIS_MACHINE): string | undefined {
  return candidates(id, machine).find(machine.exists);
}

/** The shells of this platform, and the one that commands run in. */
export function listShells(
  configuredId: CommandShellId | undefined,
  machine = THIS_MACHINE,
): CommandShellCatalog {
  const usual = defaultCommandShellForPlatform(machine.platform);
  const choices = COMMAND_SHELL_IDS.filter(
    (id) => (machine.platform === 'win32') !== (id === 'bash'),
  ).map(
    (id): CommandShellOption => ({
      id,
      dialect: commandShellDialect(id),
      label: LABELS[id],
      available: findShell(id, machine) !== undefined,
      isDefault: id === usual,
    }),
  );
  const available = choices.filter((choice) => choice.available);
  const effective =
    available.find(({ id }) => id === configuredId) ??
    available.find(({ isDefault }) => isDefault) ??
    available[0] ??
    null;
  return {
    configuredId: configuredId ?? null,
    effective,
    fallback: configuredId !== undefined && effective !== null && effective.id !== configuredId,
    choices,
  };
}

/** Windows lets no script run from PowerShell, and so no "npm", until somebody allows it. */
const WITH_SCRIPTS = ['-ExecutionPolicy', 'Bypass'];

/**
 * Otherwise programs write in the system's old code page, and letters beyond English are lost. The
 * older PowerShell reads files in it as well, and writes others in two bytes for each letter.
 */
const IN_UTF_8 = {
  powershell:
    '$OutputEncoding = [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); ' +
    "$PSDefaultParameterValues = @{ 'Get-Content:Encoding' = 'utf8'; 'Out-File:Encoding' = 'utf8' };",
  cmd: 'chcp 65001 >nul &',
};

/** The arguments by which a shell runs one command and ends. */
export function shellArguments(id: CommandShellId, command: string): string[] {
  const dialect = commandShellDialect(id);
  if (dialect === 'posix') return ['-c', command];
  const line = `${IN_UTF_8[dialect]} ${command}`;
  return dialect === 'cmd'
    ? ['/d', '/s', '/c', `"${line}"`]
    : ['-NoLogo', '-NoProfile', '-NonInteractive', ...WITH_SCRIPTS, '-Command', line];
}

/** Finds parts of a command that the shell would silently do otherwise, and names the way out. */
export function misreadCommand(
  id: CommandShellId,
  command: string,
  folder: string,
): string | undefined {
  if (id !== 'cmd') return undefined;
  if (/[\r\n]/.test(command.trim())) {
    return 'The Command Prompt runs the first line only. Join the commands with "&&", or write them into a .cmd file and run that.';
  }
  if (folder.startsWith('\\\\') && !/^\s*pushd\s/i.test(command)) {
    return `The Command Prompt can't start in ${folder}, and would run this in the Windows folder. Begin with: pushd "${folder}" &&`;
  }
  return undefined;
}

/** Advice for models about common mistakes with a shell. */
export const SHELL_ADVICE: { readonly [Id in CommandShellId]?: string } = {
  'windows-powershell':
    'This PowerShell is version 5.1, which has no "&&" and "||": join commands with ";", or with "; if ($?) { … }" when the next one needs the first to succeed.',
  cmd: 'Only one line is read: join commands with "&&".',
};
