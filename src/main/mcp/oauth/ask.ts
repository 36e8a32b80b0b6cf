import { readText, withTimeLimit } from '#main/core';
import { REDACTED } from '#main/log';
import { reasonOf } from '#main/network';
import { cutText, type JsonRecord, record } from '#shared/values';

const TIMEOUT_MS = 15_000;
const MAX_BYTES = 1024 * 1024;

export interface Answer {
  ok: boolean;
  status: number;
  headers: Headers;
  text: string;
  /** The body, where it is a JSON object. */
  body?: JsonRecord;
}

export type Log = (level: 'info' | 'warn', message: string, data: JsonRecord) => void;

/** A refusal as the log has it. */
export const refusalOf = ({ status, text }: Answer) => ({ status, body: cutText(text, 300) });

function parsed(text: string): JsonRecord | undefined {
  try {
    return record(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** One request on the way to a token. None follows a redirect: it could lead to anybody. */
export async function ask(
  url: string,
  init: Pick<RequestInit, 'method' | 'body' | 'headers'>,
  signal: AbortSignal,
): Promise<Answer> {
  const end = withTimeLimit(signal, TIMEOUT_MS);
  try {
    const response = await fetch(url, { ...init, redirect: 'manual', signal: end });
    const { ok, status, headers } = response;
    // The answer to a first question to a server may be a stream without an end.
    const isStream = headers.get('content-type')?.includes('text/event-stream');
    if (isStream) await response.body?.cancel();
    const text = isStream ? '' : await readText(response, MAX_BYTES);
    return { ok, status, headers, text, body: parsed(text) };
  } catch (error) {
    signal.throwIfAborted();
    throw new Error(`${new URL(url).host} cannot be reached: ${reasonOf(error)}`);
  }
}

const SECRET_FIELDS: ReadonlySet<string> = new Set([
  'client_secret',
  'code',
  'code_verifier',
  'refresh_token',
]);

/** Anything shorter protects nothing, and stands in every other word. */
const MIN_SECRET_LENGTH = 4;

/** The same for all ways in which JSON and forms write a text. */
const plain = (text: string) =>
  text
    .replace(/\\u([\da-f]{4})|%(?:25)*([\da-f]{2})/gi, (_, unit?: string, byte?: string) =>
      String.fromCharCode(Number.parseInt(unit ?? byte ?? '', 16)),
    )
    .replaceAll('\\', '')
    .replaceAll('+', ' ');

function withoutSecrets(text: string, secrets: readonly string[]): string {
  const repeated = plain(text);
  let safe = repeated;
  for (const secret of secrets.map(plain)) {
    if (secret.length >= MIN_SECRET_LENGTH) safe = safe.replaceAll(secret, REDACTED);
  }
  return safe === repeated ? text : safe;
}

/** A question to the token endpoint. The text of a refusal repeats none of the secrets in it. */
export const askForToken = async (
  url: string,
  fields: Readonly<Record<string, string | undefined>>,
  signal: AbortSignal,
): Promise<Answer> => {
  const given = Object.entries(fields).filter((field): field is [string, string] =>
    Boolean(field[1]),
  );
  const answer = await ask(
    url,
    {
      method: 'POST',
      headers: {
        'content-type': 'application/x-www-form-urlencoded',
        accept: 'application/json',
      },
      body: new URLSearchParams(given).toString(),
    },
    signal,
  );
  if (answer.ok) return answer;
  const secrets = given.flatMap(([name, value]) => (SECRET_FIELDS.has(name) ? value : []));
  return { ...answer, text: withoutSecrets(answer.text, secrets) };
};
