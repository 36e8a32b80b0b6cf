import type { HostStatus } from '#shared/ipc';

export interface BootProbeOptions {
  report: { hostStatus: HostStatus; windowShownMs: number; bootedMs: number };
  print(line: string): void;
}

/** Prints how the start went, for whoever measures it. */
export function runBootProbe({ report, print }: BootProbeOptions): void {
  print(`BOOT_PROBE ${JSON.stringify({ ok: report.hostStatus.ok, ...report })}`);
}
