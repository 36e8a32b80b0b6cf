const FOLDERS = {
  'powershell.exe': 'System32\\WindowsPowerShell\\v1.0',
  'reg.exe': 'System32',
  'taskkill.exe': 'System32',
} as const;

/**
 * A program of Windows itself by its whole path. Windows looks for a bare name in the folder that the
 * application was started in before anywhere else, and that may be a stranger's project.
 */
export function windowsProgram(
  name: keyof typeof FOLDERS,
  env: Record<string, string | undefined>,
): string {
  const { SystemRoot } = env;
  return SystemRoot ? `${SystemRoot}\\${FOLDERS[name]}\\${name}` : name;
}
