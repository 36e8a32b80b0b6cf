import type { Backends } from '#main/core';
import { stableCode } from '#shared/errors';
import { isTessaryProvider } from '#shared/models';
import { voiceFailure } from './failures.ts';
import { transcribePlatformWav } from './service-transcription.ts';
import { pcmToWav } from './wave-file.ts';

/** Writes down what is said in samples from -1 to 1, of which there are 16,000 a second. */
export type PlatformTranscriber = (samples: Float32Array, signal: AbortSignal) => Promise<string>;

/**
 * Makes sure that account and key may use the service's speech recognition, before there is anything
 * to write down. What it answers serves for one recording, and fails once somebody else has signed
 * in, or the key is another one.
 */
export type PrepareTranscriber = (signal: AbortSignal) => Promise<PlatformTranscriber>;

export interface TranscriberOptions {
  backends: Pick<Backends, 'getHost'>;
  /** Fails when the account may not chat. Answers a test that fails when it is another one since. */
  assertChatAccount(): Promise<() => void>;
}

export function platformVoiceAuthorization(options: TranscriberOptions): PrepareTranscriber {
  const { backends, assertChatAccount } = options;

  const authorize = () =>
    assertChatAccount().catch((error) => {
      // One text asks for both.
      const mustSignIn = ['auth_required', 'subscription_required'].includes(
        stableCode(error) ?? '',
      );
      throw voiceFailure(mustSignIn ? 'subscription' : 'account');
    });

  return async (signal) => {
    const assertAccount = await authorize();
    const host = backends.getHost();

    /** Fails when the recording was given up or the account has changed. Called after each wait. */
    const recheck = () => {
      signal.throwIfAborted();
      assertAccount();
      if (!host || backends.getHost() !== host) throw voiceFailure('account');
      return host;
    };
    const checked = async <Answer>(answer: Promise<Answer>): Promise<Answer> => {
      const value = await answer;
      recheck();
      return value;
    };

    const { defaultProviderId } = await checked(recheck().call('settings.get'));
    if (!defaultProviderId) throw voiceFailure('key');

    const readKey = async () => {
      const settings = await checked(recheck().call('settings.get'));
      if (settings.defaultProviderId !== defaultProviderId) throw voiceFailure('account');
      const id = defaultProviderId;
      const { provider } = await checked(recheck().call('providers.get', { id }));
      const isUsable = provider?.id === id && provider.enabled === true;
      if (!isUsable || !isTessaryProvider(provider)) throw voiceFailure('key');
      const { value } = await checked(recheck().call('providers.getSecret', { id }));
      if (!value?.trim()) throw voiceFailure('key');
      return value;
    };
    const key = await readKey();
    const assertSameKey = async () => {
      if ((await readKey()) !== key) throw voiceFailure('account');
    };

    return async (samples, request) => {
      recheck();
      const assertStillAllowed = await checked(authorize());
      await assertSameKey();
      request.throwIfAborted();
      const text = await transcribePlatformWav(pcmToWav(samples), key, request);
      assertStillAllowed();
      await assertSameKey();
      request.throwIfAborted();
      return text;
    };
  };
}
