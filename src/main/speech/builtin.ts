/*
 * Translates a speech job into the HTTP request of a protocol that needs no plugin. The binding's
 * protocol picks a function, which gives the address, the body and the way to parse the answer;
 * sending is left to the caller. Entries of the binding's extra are spread last, so they replace
 * request fields of the same name.
 */
import type { SpeechHttpCall } from '#main/contributions';
import { unsupported } from './failures.ts';
import { joinProviderUrl } from './http-call.ts';
import type { SpeechEndpoint, SpeechJob } from './jobs.ts';

const DEFAULT_VOICE = 'alloy';

/**
 * With a base that ends in /v1, the usual path audio/speech becomes /v1/audio/speech. A path in
 * the binding takes its place, and joinProviderUrl throws for one that leaves the provider's
 * origin.
 */
const endpointUrl = ({ baseUrl }: SpeechEndpoint, { binding }: SpeechJob, usualPath: string) =>
  joinProviderUrl(baseUrl, binding.path ?? usualPath);

function openaiAudioCall(job: SpeechJob, endpoint: SpeechEndpoint): SpeechHttpCall {
  const { role, binding, text = '', language } = job;
  const { modelId: model, voice = DEFAULT_VOICE, format = 'mp3', extra } = binding;
  if (role === 'transcribe') {
    // A missing or empty language adds no field at all.
    const fields = { model, ...(language && { language }), ...extra };
    return {
      url: endpointUrl(endpoint, job, 'audio/transcriptions'),
      body: { type: 'multipart', fields, fileField: 'file' },
      parse: 'openai-transcription',
    };
  }
  const value = { model, input: text, voice, response_format: format, ...extra };
  const url = endpointUrl(endpoint, job, 'audio/speech');
  return { url, body: { type: 'json', value }, parse: 'bytes' };
}

function openaiChatAudioCall(job: SpeechJob, endpoint: SpeechEndpoint): SpeechHttpCall {
  const { role, binding, text = '' } = job;
  if (role === 'transcribe') throw unsupported('openai_chat_audio does not transcribe');
  const { modelId: model, voice = DEFAULT_VOICE, format = 'wav', extra = {} } = binding;
  // The style becomes a message of its own, so it is taken out here and does not go along as a
  // field of the request.
  const { style, ...others } = extra;
  const messages = [
    ...(style === undefined ? [] : [{ role: 'user', content: style }]),
    { role: 'assistant', content: text },
  ];
  const value = { model, messages, audio: { format, voice }, ...others };
  const url = endpointUrl(endpoint, job, 'chat/completions');
  return { url, body: { type: 'json', value }, parse: 'openai-chat-audio' };
}

/** The request of a protocol that the application speaks by itself. */
export function builtinSpeechCall(job: SpeechJob, endpoint: SpeechEndpoint): SpeechHttpCall {
  switch (job.binding.protocol) {
    case 'openai_audio':
      return openaiAudioCall(job, endpoint);
    case 'openai_chat_audio':
      return openaiChatAudioCall(job, endpoint);
    default:
      throw unsupported(`unknown speech protocol: ${job.binding.protocol}`);
  }
}
