import { setTimeout as wait } from 'node:timers/promises';
import { ErrorCodes, stableCode } from '#shared/errors';
import type { Backends } from './backends.ts';

/** A program that has died is back sooner; one that keeps dying stays away for longer. */
const RETURNS_MS = 5_000;
const LOOKS_MS = 50;

/** Waits a moment for a program that is being brought back, so that no prompt has to be sent twice. */
export async function untilBack({ getHost, getSidecar }: Backends): Promise<void> {
  const end = performance.now() + RETURNS_MS;
  while (!(getHost()?.isAvailable() && getSidecar()) && performance.now() < end)
    await wait(LOOKS_MS);
}

/**
 * Asks once more when the program that was asked is lost over it, as one that hangs is. Only for what
 * does no harm when it is done twice.
 */
export async function askAgain<Result>(
  backends: Backends,
  ask: () => Promise<Result>,
): Promise<Result> {
  try {
    return await ask();
  } catch (error) {
    if (stableCode(error) !== ErrorCodes.HOST_UNAVAILABLE) throw error;
    await untilBack(backends);
    return ask();
  }
}
