/*
 * Posts one WAV recording to a speech-to-text address and answers the text that comes back. The
 * input is tested before anything is sent, then the request runs under the caller's signal and a
 * time limit. `readAnswer` turns the response into text or a `voiceFailure`, and the catch around
 * both sorts the rest into cancelled, timed out or network.
 */
import { readText, withTimeLimit } from '#main/core';
import { TESSARY_ORIGIN } from '#shared/models';
import { record } from '#shared/values';
import { safeVoiceError, voiceFailure } from './failures.ts';
import { MAX_ASR_FILE_BYTES } from './wave-file.ts';

const MODEL = 'sensevoice-small';
const TRANSCRIPTION_TIMEOUT_MS = 330_000;
const RESPONSE_LIMIT = 1024 * 1024;

async function readAnswer(response: Response): Promise<string> {
  const { status, headers, body } = response;
  if (status !== 200) {
    await body?.cancel();
    throw status === 401 || status === 403
      ? voiceFailure('unauthorized')
      : voiceFailure('http', status);
  }
  // Parameters and case are dropped, so `Application/JSON; charset=utf-8` counts as JSON.
  const [type = ''] = (headers.get('content-type') ?? '').split(';');
  if (type.trim().toLowerCase() !== 'application/json') {
    await body?.cancel();
    throw voiceFailure('response');
  }
  const answer = await readText(response, RESPONSE_LIMIT, () => voiceFailure('response'));
  let text: unknown;
  try {
    text = record(JSON.parse(answer))?.text;
  } catch {
    // The answer holds no text that could be read.
  }
  if (typeof text !== 'string') throw voiceFailure('response');
  return text;
}

/**
 * Has the service write down what is said in a WAV file. It costs, so it is sent once, whatever
 * comes of it. Fails with a `voiceFailure`, or as `signal` was aborted.
 */
export async function transcribePlatformWav(
  wave: Uint8Array<ArrayBuffer>,
  apiKey: string,
  signal: AbortSignal,
): Promise<string> {
  signal.throwIfAborted();
  if (wave.length === 0) throw voiceFailure('empty');
  if (wave.length > MAX_ASR_FILE_BYTES) throw voiceFailure('tooLarge');
  if (!apiKey.trim()) throw voiceFailure('key');
  const body = new FormData();
  body.set('model', MODEL);
  body.set('response_format', 'json');
  body.set('file', new Blob([wave], { type: 'audio/wav' }), 'recording.wav');
  const limited = withTimeLimit(signal, TRANSCRIPTION_TIMEOUT_MS);
  try {
    const response = await fetch(`${TESSARY_ORIGIN}/v1/audio/transcriptions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${apiKey}` },
      body,
      redirect: 'error',
      signal: limited,
    });
    // Awaited here so that a failure while the body is read also reaches the catch below.
    return await readAnswer(response);
  } catch (error) {
    // The caller's abort is tested before the time limit, so giving up is not reported as a
    // timeout or a network failure.
    signal.throwIfAborted();
    if (limited.aborted) throw voiceFailure('timeout');
    // A plain error, such as the `TypeError` of a failed fetch, becomes `network`.
    const isKnown = safeVoiceError(error) !== 'asr.errors.failed';
    throw isKnown ? error : voiceFailure('network');
  }
}
