/*
 * Takes the client that getHost gives at the start, has it killed after a delay, then polls until
 * getHost gives another client whose health call answers. One line of JSON tells the outcome: the
 * health that was reported, or a timeout.
 */
import { setTimeout as wait } from 'node:timers/promises';

const KILL_DELAY_MS = 1500;
const POLL_MS = 500;
const LIMIT_MS = 30_000;

/** As much of host-core's client as the probe needs. */
interface SupervisedHost {
  killForRestart(): void;
  call(method: 'app.health'): Promise<{ ok: boolean }>;
}

export interface SupervisionProbeOptions {
  getHost(): SupervisedHost | null;
  log(message: string): void;
  print(line: string): void;
}

/** Kills host-core and tells whether another one has taken its place. */
export async function runSupervisionProbe(options: SupervisionProbeOptions): Promise<void> {
  const { getHost, log, print } = options;
  const first = getHost();
  const deadline = Date.now() + LIMIT_MS;

  await wait(KILL_DELAY_MS);
  log('supervision probe: killing host-core');
  first?.killForRestart();

  while (Date.now() < deadline) {
    await wait(POLL_MS);
    const host = getHost();
    // Clients are told apart by identity: null or the first one means that no successor is there
    // yet.
    if (!host || host === first) continue;
    // A rejected call counts as not ready, and the loop polls on until the deadline.
    const health = await host.call('app.health').catch(() => undefined);
    if (!health) continue;
    print(`SUPERVISION_PROBE ${JSON.stringify({ ok: health.ok === true, restarted: true })}`);
    return;
  }
  print(`SUPERVISION_PROBE ${JSON.stringify({ ok: false, reason: 'timeout' })}`);
}
