import type { PluginInstallProgress } from '#shared/host';

export interface SpeedSample {
  attempt: number;
  received: number;
  /** In milliseconds. */
  at: number;
  /** In bytes a second. */
  speed: number;
}

const WEIGHT_OF_NEWEST = 0.4;

/** How fast a download is, without the leaps of single packets. Each attempt begins anew. */
export function nextSpeedSample(
  previous: SpeedSample | undefined,
  { attempt = 0, receivedBytes: received = 0 }: PluginInstallProgress,
  now: number,
): SpeedSample {
  const first = { attempt, received, at: now, speed: 0 };
  if (previous?.attempt !== attempt || received < previous.received) return first;
  const seconds = (now - previous.at) / 1000;
  if (seconds <= 0) return previous;
  const rate = (received - previous.received) / seconds;
  const speed = previous.speed
    ? previous.speed * (1 - WEIGHT_OF_NEWEST) + rate * WEIGHT_OF_NEWEST
    : rate;
  return { ...first, speed };
}
