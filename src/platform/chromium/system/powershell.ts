import { spawnSync } from 'node:child_process';
import process from 'node:process';
import { windowsProgram } from '#shared/shells';
import { run } from './programs.ts';

/** How a script reads `data`: as an object, never as text of its own. */
const PREAMBLE = `
$ErrorActionPreference = 'Stop'
$utf8 = New-Object System.Text.UTF8Encoding $false
[Console]::OutputEncoding = $utf8
$reader = New-Object System.IO.StreamReader ([Console]::OpenStandardInput()), $utf8
`;

const ARGUMENTS = ['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand'];

function encoded(script: string): string {
  return Buffer.from(PREAMBLE + script, 'utf16le').toString('base64');
}

/** The program and arguments of a script that reads lines from `$reader` as they come. */
export function powershellCommand(script: string): { program: string; args: string[] } {
  return {
    program: windowsProgram('powershell.exe', process.env),
    args: [...ARGUMENTS, encoded(script)],
  };
}

/** An error that the script does not catch is written as XML, so it is caught and told in words. */
const withData = (script: string) => `
$data = $reader.ReadToEnd() | ConvertFrom-Json
try {
${script}
} catch {
  [Console]::Out.Write([string][char]0 + $_.Exception.GetBaseException().Message)
  exit 1
}`;

/**
 * Windows: runs a script that finds `data` in `$data`, and answers what it wrote. The script is a
 * constant of ours; all that comes from elsewhere travels in `data`.
 */
export async function powershell(script: string, data: unknown): Promise<string> {
  const { program, args } = powershellCommand(withData(script));
  const { code, stdout } = await run(program, args, { input: JSON.stringify(data) });
  if (code !== 0) {
    const [, reason] = stdout.split('\0');
    throw new Error(reason?.trim() || `PowerShell ended with ${code ?? 'a signal'}`);
  }
  return stdout.trimEnd();
}

/** The same while everything else waits; true when the script came to its end. */
export function powershellSync(script: string, data: unknown): boolean {
  const { program, args } = powershellCommand(withData(script));
  const { status } = spawnSync(program, args, { input: JSON.stringify(data), windowsHide: true });
  return status === 0;
}
