import { spawn } from 'node:child_process';
import { type PowerBlockers, Unavailable, type Unsubscribe } from '#platform';
import type { BusTarget, DesktopBus } from './bus.ts';
import { powershellCommand } from './powershell.ts';
import { hasProgram } from './programs.ts';

type Kind = Parameters<PowerBlockers['start']>[0];

const REASON = 'Sessions are running';

/** A part of the desktop that keeps it awake for as long as we ask. */
interface Inhibitor {
  target: BusTarget;
  signature: string;
  /** What it is told; nothing when it cannot help against this kind of sleep. */
  request(kind: Kind, name: string): unknown[] | undefined;
  release: string;
}

const INHIBITORS: Inhibitor[] = [
  {
    target: {
      service: 'org.gnome.SessionManager',
      path: '/org/gnome/SessionManager',
      interface: 'org.gnome.SessionManager',
    },
    signature: 'susu',
    // 8: the session never counts as idle; 4: the system is not suspended.
    request: (kind, name) => [name, 0, REASON, kind === 'prevent-display-sleep' ? 8 : 4],
    release: 'Uninhibit',
  },
  {
    target: {
      service: 'org.freedesktop.PowerManagement',
      path: '/org/freedesktop/PowerManagement/Inhibit',
      interface: 'org.freedesktop.PowerManagement.Inhibit',
    },
    signature: 'ss',
    request: (kind, name) => (kind === 'prevent-app-suspension' ? [name, REASON] : undefined),
    release: 'UnInhibit',
  },
  {
    target: {
      service: 'org.freedesktop.ScreenSaver',
      path: '/org/freedesktop/ScreenSaver',
      interface: 'org.freedesktop.ScreenSaver',
    },
    signature: 'ss',
    request: (kind, name) => (kind === 'prevent-display-sleep' ? [name, REASON] : undefined),
    release: 'UnInhibit',
  },
];

function inhibitOnBus(bus: DesktopBus, kind: Kind, name: string): Unsubscribe | undefined {
  for (const { target, signature, request, release } of INHIBITORS) {
    const body = bus.offers(target.service) ? request(kind, name) : undefined;
    if (!body) continue;
    const asked = bus.call(target, 'Inhibit', signature, body);
    asked.catch(() => {});
    return () => {
      asked.then(([cookie]) => bus.call(target, release, 'u', [cookie])).catch(() => {});
    };
  }
  return undefined;
}

const WINDOWS_SCRIPT = (flags: number) => `
Add-Type -Namespace Tessary -Name Power -MemberDefinition @'
[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);
'@
[void][Tessary.Power]::SetThreadExecutionState([uint32]${flags})
[void]$reader.ReadToEnd()`;

/** A program that keeps the system awake until its input ends, which it does when we end, too. */
function keeper(kind: Kind, name: string): { program: string; args: string[] } {
  const isDisplay = kind === 'prevent-display-sleep';
  if (process.platform === 'darwin') {
    return { program: 'caffeinate', args: [isDisplay ? '-d' : '-i', 'cat'] };
  }
  // Continuous, system required, and with the last one display required.
  if (process.platform === 'win32') {
    return powershellCommand(WINDOWS_SCRIPT(0x80000001 + (isDisplay ? 2 : 0)));
  }
  const purpose = ['--what=idle', '--mode=block', `--who=${name}`, `--why=${REASON}`];
  return { program: 'systemd-inhibit', args: [...purpose, 'cat'] };
}

export function createPowerBlockers(ports: {
  applicationName(): string;
  getBus(): DesktopBus | undefined;
}): PowerBlockers & { dispose(): void } {
  const held = new Set<Unsubscribe>();
  const begin = (kind: Kind): Unsubscribe => {
    const name = ports.applicationName();
    const bus = ports.getBus();
    const release = bus && inhibitOnBus(bus, kind, name);
    if (release) return release;
    const { program, args } = keeper(kind, name);
    if (process.platform === 'linux' && !hasProgram(program)) throw new Unavailable(program);
    const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    child.on('error', () => {});
    child.stdin.on('error', () => {});
    child.unref();
    return () => child.stdin.end();
  };
  return {
    start(kind) {
      const release = begin(kind);
      held.add(release);
      return () => {
        if (held.delete(release)) release();
      };
    },
    dispose() {
      for (const release of held) release();
      held.clear();
    },
  };
}
