import type { HostStatus } from '#shared/ipc';

export interface BootProbeOptions {
  hostStatus: HostStatus;
  /** Milliseconds since the process began. */
  windowShownMs: number | undefined;
  bootedMs: number;
  print(line: string): void;
}

/** Prints how the start went, for whoever measures it. */
export function runBootProbe({ hostStatus, print, ...times }: BootProbeOptions): void {
  print(`BOOT_PROBE ${JSON.stringify({ ok: hostStatus.ok, hostStatus, ...times })}`);
}
