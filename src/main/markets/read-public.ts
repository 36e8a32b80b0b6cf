import { readText } from '#main/core';
import type { Network } from '#main/network';
import { CodedError, ErrorCodes } from '#shared/errors';
import { publicNetworkRefusalReason } from '#shared/network';

const MAX_SOURCE_RESPONSE_BYTES = 4 * 1024 * 1024;
const MAX_ATTEMPTS = 3;
/** Time limit for one attempt, with its redirects. */
const DEFAULT_TIMEOUT_MS = 8_000;

export interface Reading {
  /** The limit for all attempts together. */
  signal: AbortSignal;
  /** The author of the address. "third-party", the default, must be public. */
  chosenBy?: 'user' | 'third-party';
}

/** Reads a text from the web, within the network policy. */
export type ReadPublic = (url: string, reading: Reading) => Promise<string>;

/** An answer that a server would give again. */
class FinalAnswerError extends CodedError {}

/** Whether the web has failed, and has not said no. */
function mayPass(error: unknown): boolean {
  const refusal = publicNetworkRefusalReason(error) ?? 'resolve-failed';
  return refusal === 'resolve-failed' && !(error instanceof FinalAnswerError);
}

export function createReadPublic({ fetchPublic }: Pick<Network, 'fetchPublic'>): ReadPublic {
  async function attempt(url: string, { signal, chosenBy }: Reading): Promise<string> {
    const response = await fetchPublic(url, { signal }, chosenBy);
    if (response.ok) {
      const tooLong = () => new FinalAnswerError('LIMIT_EXCEEDED', 'the answer is too long');
      return readText(response, MAX_SOURCE_RESPONSE_BYTES, tooLong);
    }
    await response.body?.cancel();
    const Failure = response.status < 500 ? FinalAnswerError : CodedError;
    throw new Failure(ErrorCodes.NETWORK_ERROR, `responded ${response.status}`);
  }

  return async (url, { signal, chosenBy }) => {
    for (let attempts = 1; ; attempts += 1) {
      const limit = AbortSignal.any([signal, AbortSignal.timeout(DEFAULT_TIMEOUT_MS)]);
      try {
        return await attempt(url, { signal: limit, chosenBy });
      } catch (error) {
        if (!signal.aborted && attempts < MAX_ATTEMPTS && mayPass(error)) continue;
        throw limit.aborted ? new CodedError(ErrorCodes.TIMEOUT, 'no answer in time') : error;
      }
    }
  };
}
