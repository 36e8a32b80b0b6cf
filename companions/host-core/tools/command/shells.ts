import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import {
  COMMAND_SHELL_IDS,
  type CommandShellCatalog,
  type CommandShellId,
  type CommandShellOption,
  commandShellDialect,
  defaultCommandShellForPlatform,
} from '#shared/shells';

/** What of the machine decides which shells there are. */
export interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  exists(path: string): boolean;
}

const THIS_MACHINE: Machine = {
  platform: process.platform,
  env: process.env,
  exists: existsSync,
};

const LABELS: Record<CommandShellId, string> = {
  'windows-powershell': 'Windows PowerShell',
  'windows-pwsh': 'PowerShell 7',
  cmd: 'Command Prompt',
  'git-bash': 'Git Bash',
  bash: 'Bash',
};

/** Where a shell's program may lie, the likeliest place first. */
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

/** The arguments by which a shell runs one command and ends. */
export function shellArguments(id: CommandShellId, command: string): string[] {
  switch (commandShellDialect(id)) {
    case 'powershell':
      return ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command];
    case 'cmd':
      return ['/d', '/s', '/c', `"${command}"`];
    case 'posix':
      return ['-c', command];
  }
}
