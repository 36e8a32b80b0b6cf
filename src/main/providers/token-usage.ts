/*
 * Asks the service at the same time for the usage of a key and for its general status, then turns
 * raw quota counts into one unit of account. Both requests share one timeout, and if either fails,
 * so does the whole reading. An amount that is no finite number is an error, while an unusable
 * rate only leaves the figures less converted.
 */
import { readText } from '#main/core';
import type { PlatformTokenUsage } from '#shared/ipc';
import { TESSARY_ORIGIN } from '#shared/models';
import { record } from '#shared/values';

const TIMEOUT_MS = 15_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

async function readData(path: string, signal: AbortSignal, apiKey?: string) {
  const response = await fetch(`${TESSARY_ORIGIN}${path}`, {
    redirect: 'manual',
    signal,
    headers: { accept: 'application/json', ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Platform account request failed (HTTP ${response.status})`);
  }
  const text = await readText(response, MAX_ANSWER_BYTES).catch((error) => {
    // A timeout keeps its own error, so that a slow answer isn't reported as a large one.
    throw signal.aborted ? error : new Error('Platform account response too large');
  });
  try {
    return record(record(JSON.parse(text))?.data);
  } catch {
    throw new Error('Invalid platform response');
  }
}

const amount = (value: unknown) => {
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  throw new Error('Invalid platform quota response');
};

const rate = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;

/** Reads the key's budget and spending, in the service's currency where it names one. */
export async function readTokenUsage(apiKey: string): Promise<PlatformTokenUsage> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const [usage, status] = await Promise.all([
    readData('/api/usage/token', signal, apiKey),
    readData('/api/status', signal),
  ]);
  if (!usage) throw new Error('Platform did not return token usage');
  const quotaPerUnit = rate(status?.quota_per_unit);
  const exchangeRate = quotaPerUnit && rate(status?.usd_exchange_rate);
  // With a quotaPerUnit of 500000 and an exchangeRate of 7, 1000000 becomes 2, then 14. Without
  // the exchange rate it stays 2, without quotaPerUnit 1000000.
  const inUnit = (value: unknown) => (amount(value) / (quotaPerUnit ?? 1)) * (exchangeRate ?? 1);
  // Zero or a negative number counts as no expiry, and the field is left out.
  const expiresAt = rate(usage.expires_at);
  return {
    totalGranted: inUnit(usage.total_granted),
    totalUsed: inUnit(usage.total_used),
    totalAvailable: inUnit(usage.total_available),
    unlimited: usage.unlimited_quota === true,
    ...(expiresAt && { expiresAt }),
    unit: exchangeRate ? 'CNY' : quotaPerUnit ? 'USD' : 'quota',
  };
}
