/*
 * Keeps the computer or its display awake through whatever means the system offers. Each means is
 * a `Hold`: a function that begins at once, reports failure through a callback and returns its
 * release. `start` lines up the desktop services on the bus and then a helper program, and
 * `holdByFirst` moves down that line whenever the current one fails. The caller hears of a loss
 * only when the last one has failed. `createPowerBlockers` remembers the open holds so that
 * `dispose` can end them together.
 */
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
  /**
   * The D-Bus types of the request, one letter for each argument: `s` is a string, `u` an unsigned
   * 32-bit number. It must agree with the array from `request`.
   */
  signature: string;
  /**
   * The arguments of the request; nothing when the service can't help against this kind of sleep.
   */
  request(kind: Kind, name: string): unknown[] | undefined;
  release: string;
}

/**
 * The order counts: services are tried from the top.
 */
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

/** Keeps the system awake until the returned function is called; `failed` is told when it does not. */
type Hold = (failed: (reason: Error) => void) => Unsubscribe;

function holdsOnBus(bus: DesktopBus, kind: Kind, name: string): Hold[] {
  return INHIBITORS.flatMap(({ target, signature, request, release }) => {
    const body = bus.offers(target.service) ? request(kind, name) : undefined;
    if (!body) return [];
    const hold: Hold = (failed) => {
      const asked = bus.call(target, 'Inhibit', signature, body);
      asked.catch(failed);
      // A request lasts no longer than the service that granted it, so the end of the service
      // counts as a failure and the next means takes over.
      const stopWatching = bus.onOwner(target.service, (isThere) => {
        if (!isThere) failed(new Error(`${target.service} has ended`));
      });
      return () => {
        stopWatching();
        // The release waits for the cookie, so a hold that is dropped before the service has
        // answered is still given back. A service that refused or has gone leaves nothing to
        // release, hence the empty catch.
        asked.then(([cookie]) => bus.call(target, release, 'u', [cookie])).catch(() => {});
      };
    };
    return [hold];
  });
}

/**
 * The state lasts as long as the thread that set it, so the script then blocks on reading its
 * input until we close it. `$reader` comes from the preamble that `powershellCommand` puts in
 * front.
 */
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
    // `cat` ends when its input does, and `caffeinate` ends with it.
    return { program: 'caffeinate', args: [isDisplay ? '-d' : '-i', 'cat'] };
  }
  // Continuous, system required, and with the last one display required.
  if (process.platform === 'win32') {
    // Added rather than joined with `|`, which in JavaScript gives a signed number: 0x80000001 + 2
    // is 2147483651, while `|` would give a negative one that `[uint32]` refuses.
    return powershellCommand(WINDOWS_SCRIPT(0x80000001 + (isDisplay ? 2 : 0)));
  }
  const purpose = ['--what=idle', '--mode=block', `--who=${name}`, `--why=${REASON}`];
  return { program: 'systemd-inhibit', args: [...purpose, 'cat'] };
}

const holdByProgram =
  (kind: Kind, name: string): Hold =>
  (failed) => {
    const { program, args } = keeper(kind, name);
    const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    child.on('error', failed);
    // This also fires after our own release; `holdByFirst` ignores it then.
    child.on('exit', (code) => failed(new Error(`${program} ended (${code})`)));
    // Without a listener, an error on this stream would be thrown and could end our own process.
    child.stdin.on('error', () => {});
    child.unref();
    return () => child.stdin.end();
  };

/** Tries one after the other, the next when one fails. */
function holdByFirst([first, ...others]: Hold[], lost: (reason: Error) => void): Unsubscribe {
  // Only the first call can come here with an empty list, since the call below is made only while
  // others remain.
  if (!first) throw new Unavailable('a way to keep the system awake');
  let isHeld = true;
  let release: Unsubscribe = () => {};
  release = first((reason) => {
    // One hold can fail more than once, by a refused request and then by the end of its service,
    // for example. Only the first report may move on to the next.
    if (!isHeld) return;
    isHeld = false;
    // A failed hold may still have a watcher or an open input, which is let go before the next one
    // starts.
    release();
    release = () => {};
    if (others.length > 0) release = holdByFirst(others, lost);
    else lost(reason);
  });
  return () => {
    // Set before the release, so that the exit it causes is not taken for a failure. `release` is
    // read at the time of the call and thus ends whichever hold is current.
    isHeld = false;
    release();
  };
}

export function createPowerBlockers(ports: {
  applicationName(): string;
  getBus(): DesktopBus | undefined;
}): PowerBlockers & { dispose(): void } {
  const held = new Set<Unsubscribe>();
  return {
    start(kind, lost) {
      const name = ports.applicationName();
      const bus = ports.getBus();
      // Only Linux is searched for its helper; elsewhere the program is assumed to be there, and a
      // failed start is reported through `lost`.
      const hasKeeper = process.platform !== 'linux' || hasProgram('systemd-inhibit');
      const holds = [
        ...(bus ? holdsOnBus(bus, kind, name) : []),
        ...(hasKeeper ? [holdByProgram(kind, name)] : []),
      ];
      const release = holdByFirst(holds, lost);
      held.add(release);
      return () => {
        // `delete` is true only once, so a second call, or one after `dispose`, does nothing.
        if (held.delete(release)) release();
      };
    },
    dispose() {
      for (const release of held) release();
      held.clear();
    },
  };
}
