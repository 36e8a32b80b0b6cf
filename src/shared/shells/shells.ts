/** The command shells that the agent's commands can run in. */
export const COMMAND_SHELL_IDS = [
  'windows-powershell',
  'windows-pwsh',
  'cmd',
  'git-bash',
  'bash',
] as const;
export type CommandShellId = (typeof COMMAND_SHELL_IDS)[number];

/** The language that a command shell reads. */
export type CommandShellDialect = 'powershell' | 'cmd' | 'posix';

const DIALECTS: Record<CommandShellId, CommandShellDialect> = {
  'windows-powershell': 'powershell',
  'windows-pwsh': 'powershell',
  cmd: 'cmd',
  'git-bash': 'posix',
  bash: 'posix',
};

export function isCommandShellId(value: unknown): value is CommandShellId {
  return COMMAND_SHELL_IDS.includes(value as CommandShellId);
}

export function commandShellDialect(id: CommandShellId): CommandShellDialect {
  return DIALECTS[id];
}

/** `platform` as Node.js names it. */
export function defaultCommandShellForPlatform(platform: string): CommandShellId {
  return platform === 'win32' ? 'windows-powershell' : 'bash';
}

export interface CommandShellOption {
  id: CommandShellId;
  dialect: CommandShellDialect;
  label: string;
  /** Found on this machine. */
  available: boolean;
  /** The platform's own choice. */
  isDefault: boolean;
}

export interface CommandShellCatalog {
  configuredId: CommandShellId | null;
  effective: CommandShellOption | null;
  /** True when another shell than the configured one is in use. */
  fallback: boolean;
  choices: CommandShellOption[];
}
