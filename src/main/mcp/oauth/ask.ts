import { readText, withTimeLimit } from '#main/core';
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

/** A question to the token endpoint. */
export const askForToken = (
  url: string,
  fields: Readonly<Record<string, string | undefined>>,
  signal: AbortSignal,
): Promise<Answer> => {
  const given = Object.entries(fields).filter((field): field is [string, string] =>
    Boolean(field[1]),
  );
  return ask(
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
};
