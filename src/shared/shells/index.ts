/** The command shells that the agent's commands can run in. */
export const COMMAND_SHELL_IDS = [
  'windows-powershell',
  'windows-pwsh',
  'cmd',
  'git-bash',
  'bash',
] as const;
export type CommandShellId = (typeof COMMAND_SHELL_IDS)[number];

export interface CommandShellOption {
  id: CommandShellId;
  /** The language that the shell reads: "powershell", "cmd" or "bash". */
  dialect: string;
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
