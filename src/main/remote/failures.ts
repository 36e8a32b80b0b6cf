import { CodedError, messageOf, stableCode } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { RacpError } from '#shared/racp';
import { textsIn } from '#shared/translations';
import { record } from '#shared/values';

/** The failures that have a text of their own, "errors." and the code. */
const TOLD = [
  'HOST_DISCONNECTED',
  'CAPABILITY_UNAVAILABLE',
  'REMOTE_STORAGE_UNAVAILABLE',
  'REMOTE_AUTH_FAILED',
] as const;

/** These tell what became of ssh, of the script that sets another machine up, or of the line there. */
const SETUP_CODES: readonly unknown[] = [
  'HOST_BOOTSTRAP_FAILED',
  'REMOTE_FORWARD_FAILED',
  'REMOTE_CONNECTION_FAILED',
];

/**
 * Known by the step at which the script has failed, by what a program has said there, or by the last
 * words of ssh. A program can fail for the same reasons as ssh, so these come last.
 */
const SETUP_FAILURES = [
  ['space', /No space left on device|Disk quota exceeded|Failure writing output|Failed writing/],
  ['fetcher', /neither curl nor wget/],
  ['node', /^(?:missing-node|node-too-old)\n|Node\.js is too old/],
  ['system', /no wexa-host bundle is published|platform could not be identified/],
  ['altered', /^checksum-mismatch\n/],
  ['download', /^download-failed\n|published checksum could not|no usable SHA-256/],
  ['start', /^(?:ready-timeout|host-exited|host-start-failed)\n/],
  ['password', /not supported by OpenSSH on Windows/],
  ['login', /Permission denied \(|Too many authentication failures/],
  ['hostKey', /Host key verification failed/],
  ['ssh', /could not be started: spawn .* ENOENT/],
  ['encryption', /accepted only on loopback/],
  ['address', /Invalid URL|must be ws:|upgrade refused: 404/],
  [
    'unreachable',
    /Could not resolve|Connection (?:refused|timed out|closed|reset)|handshake has timed out|No route|unreachable|ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|EPROTO/,
  ],
] as const;

/** The failure as the window shows it: in the user's language, with its reason in the data. */
export function inWords(error: unknown, locale: string): unknown {
  const { text } = textsIn(resolveLocale(locale));
  const code = error instanceof RacpError ? error.code : stableCode(error);
  const given = record(record(error)?.data);
  const data = { ...given, reason: messageOf(error) };
  const told = TOLD.find((known) => known === code);
  if (told) return new CodedError(told, text(`errors.${told}`), data);
  if (!code || !SETUP_CODES.includes(code)) return error;
  const signs = [given?.step, messageOf(error), given?.stderr].join('\n');
  const [failure] = SETUP_FAILURES.find(([, sign]) => sign.test(signs)) ?? [];
  return failure
    ? new CodedError(code, text(`settings.remoteHosts.failed.${failure}`), data)
    : error;
}
