import { execFileSync } from 'node:child_process';
import { machine } from 'node:os';

export interface RuntimeArch {
  platform: string;
  /** The processor that this build was made for, and the one that it runs on. */
  processArch: string;
  machineArch: string;
  mismatch: boolean;
}

const ARCH_NAMES: Record<string, string> = {
  x86_64: 'x64',
  amd64: 'x64',
  aarch64: 'arm64',
  i386: 'ia32',
  i686: 'ia32',
  x86: 'ia32',
};

function normalizeMachineArch(raw: string): string {
  const name = raw.trim().toLowerCase();
  return ARCH_NAMES[name] ?? name;
}

/** macOS names the processor that it plays to a translated process, so it is asked for that. */
function readDarwinTranslated(): boolean {
  try {
    const output = execFileSync('/usr/sbin/sysctl', ['-n', 'sysctl.proc_translated'], {
      encoding: 'utf8',
      timeout: 1000,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    return output.trim() === '1';
  } catch {
    return false;
  }
}

export interface ArchProbe {
  platform?: string;
  processArch?: string;
  machine?: string;
  darwinTranslated?: boolean;
}

/** Whether the build is native to the processor; a probe takes the place of the system. */
export function detectRuntimeArch(probe: ArchProbe = {}): RuntimeArch {
  const platform = probe.platform ?? process.platform;
  const processArch = probe.processArch ?? process.arch;
  let machineArch: string;
  if (platform !== 'darwin') machineArch = normalizeMachineArch(probe.machine ?? machine());
  else machineArch = (probe.darwinTranslated ?? readDarwinTranslated()) ? 'arm64' : processArch;
  return { platform, processArch, machineArch, mismatch: machineArch !== processArch };
}
