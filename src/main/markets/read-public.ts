import { readText } from '#main/core';
import type { Network } from '#main/network';
import { CodedError, ErrorCodes } from '#shared/errors';
import { publicNetworkRefusalReason } from '#shared/network';

const MAX_SOURCE_RESPONSE_BYTES = 4 * 1024 * 1024;
const MAX_ATTEMPTS = 3;

export interface Reading {
  /** The limit for all of it, with redirects and further attempts. */
  signal: AbortSignal;
  /** The author of the address. "third-party", the default, must be public. */
  chosenBy?: 'user' | 'third-party';
}

/** Reads a text from the web, within the network policy. */
export type ReadPublic = (url: string, reading: Reading) => Promise<string>;

export function createReadPublic({ fetchPublic }: Pick<Network, 'fetchPublic'>): ReadPublic {
  /** Asks again where the web has failed, not where it has said no. */
  async function ask(url: string, { signal, chosenBy }: Reading): Promise<Response> {
    for (let attempt = 1; ; attempt += 1) {
      const isLast = attempt === MAX_ATTEMPTS;
      const response = await fetchPublic(url, { signal }, chosenBy).catch((error) => {
        const refusal = publicNetworkRefusalReason(error);
        const isFinal = refusal !== undefined && refusal !== 'resolve-failed';
        if (isLast || isFinal || signal.aborted) throw error;
      });
      if (response && (response.status < 500 || isLast)) return response;
      await response?.body?.cancel();
    }
  }

  return async (url, reading) => {
    try {
      const response = await ask(url, reading);
      if (response.ok) return await readText(response, MAX_SOURCE_RESPONSE_BYTES);
      await response.body?.cancel();
      throw new CodedError(ErrorCodes.NETWORK_ERROR, `responded ${response.status}`);
    } catch (error) {
      const isLate = reading.signal.aborted;
      throw isLate ? new CodedError(ErrorCodes.TIMEOUT, 'no answer in time') : error;
    }
  };
}
