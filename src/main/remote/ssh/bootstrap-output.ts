/*
 * Reads what the remote install script prints on standard output and turns it into a typed result.
 * `parseBootstrapOutput` walks the trimmed lines and offers each one to the small readers, which
 * answer null or undefined for a line that is not theirs. Malformed JSON therefore counts as
 * noise, not as an error. The same module hides the pairing token in text meant for logs and puts
 * failed steps into words for the user.
 */
import { record } from '#shared/values';

/** The script's messages, as far as they make sense. */
export interface BootstrapOutput {
  /**
   * Stays null unless a line carries all four fields in a usable form.
   */
  ready: { hostId: string; host: string; port: number; version: string } | null;
  pairing: { token: string; expiresAt: number } | null;
  steps: string[];
  /** The step at which it failed first. */
  failure: string | null;
}

const PAIRING_PREFIX = 'WEXA_HOST_PAIRING_TOKEN ';

/** The object behind the prefix; null for another line, and for one without a JSON object. */
function parseJsonObject(line: string, prefix: string): Record<string, unknown> | null {
  // The prefixes end in a space, so a longer word that begins alike does not match.
  if (!line.startsWith(prefix)) return null;
  try {
    return record(JSON.parse(line.slice(prefix.length))) ?? null;
  } catch {
    return null;
  }
}

function readyOf(line: string): BootstrapOutput['ready'] {
  const { hostId, host, port, version } = parseJsonObject(line, 'WEXA_HOST_READY ') ?? {};
  // One bad field discards the whole line: `"port":0` or `"port":"7"` gives null, even where the
  // other three fields are sound.
  const isWhole =
    typeof hostId === 'string' &&
    hostId !== '' &&
    typeof host === 'string' &&
    typeof version === 'string' &&
    typeof port === 'number' &&
    Number.isInteger(port) &&
    port > 0;
  return isWhole ? { hostId, host, port, version } : null;
}

function pairingOf(line: string): BootstrapOutput['pairing'] {
  const { token, expiresAt } = parseJsonObject(line, PAIRING_PREFIX) ?? {};
  if (typeof token !== 'string' || token === '') return null;
  // A missing expiry becomes 0 and does not cost us the token, since `{"token":"t"}` is enough to
  // pair.
  return { token, expiresAt: typeof expiresAt === 'number' ? expiresAt : 0 };
}

function failureOf(line: string): string | undefined {
  // This is the plain form, which the script's `die` writes to standard error; on standard output
  // the same step arrives as the JSON form below.
  const named = /^WEXA_HOST_BOOTSTRAP_FAILED (.+)$/.exec(line)?.[1];
  if (named) return named.trim();
  const { code, step } = parseJsonObject(line, 'WEXA_HOST_FAILED ') ?? {};
  return code === 'HOST_BOOTSTRAP_FAILED' && typeof step === 'string' ? step : undefined;
}

/** Never fails: whatever else the machine prints is passed over. */
export function parseBootstrapOutput(stdout: string): BootstrapOutput {
  const output: BootstrapOutput = { ready: null, pairing: null, steps: [], failure: null };
  for (const line of stdout.split('\n').map((text) => text.trim())) {
    const step = /^WEXA_HOST_BOOTSTRAP (.+)$/.exec(line)?.[1]?.trim();
    if (step) output.steps.push(step);
    // The first failure is kept, while for `ready` and `pairing` below a later sound line replaces
    // an earlier one.
    output.failure ??= failureOf(line) ?? null;
    output.ready = readyOf(line) ?? output.ready;
    output.pairing = pairingOf(line) ?? output.pairing;
  }
  return output;
}

/** Keeps the pairing token out of what is logged or shown. */
export const redactBootstrapOutput = (text: string): string =>
  text
    .split('\n')
    .map((line) => (line.startsWith(PAIRING_PREFIX) ? `${PAIRING_PREFIX}<redacted>` : line))
    .join('\n');

/**
 * The keys are step names that the script passes to `die` or `failed`, so renaming one there loses
 * its message here.
 */
const REMOTE_STEP_MESSAGES: Partial<Record<string, string>> = {
  'missing-node': 'the remote machine has no Node.js; wexa-host needs Node.js 22 or newer',
  'node-fails': 'the remote Node.js does not start; "node --version" says why there',
  'node-too-old': 'the remote Node.js is too old; wexa-host needs Node.js 22 or newer',
  'download-failed': 'the remote machine could not download the wexa-host bundle',
  'checksum-mismatch': 'the downloaded wexa-host bundle did not match the published SHA-256',
  'missing-tar': 'the remote machine has no tar',
  'install-failed': 'the remote wexa-host install.sh failed',
  'ready-timeout': 'the remote wexa-host started but did not become ready in time',
  'host-exited': 'the remote wexa-host process exited before it became ready',
  'host-start-failed': 'the remote wexa-host process failed to start',
};

/**
 * A step without an entry, such as `extract-failed`, still gets a sentence that names it.
 */
export const remoteStepMessage = (step: string): string =>
  REMOTE_STEP_MESSAGES[step] ?? `the remote bootstrap failed at '${step}'`;
