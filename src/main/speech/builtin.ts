import type { SpeechHttpCall } from '#main/contributions';
import { CodedError } from '#shared/errors';
import { joinProviderUrl } from './http-call.ts';
import type { SpeechEndpoint, SpeechJob } from './jobs.ts';

const DEFAULT_VOICE = 'alloy';

const unsupported = (message: string) => new CodedError('SPEECH_PROTOCOL_UNSUPPORTED', message);

/** The request of a protocol that the application speaks by itself. */
export function builtinSpeechCall(job: SpeechJob, { baseUrl }: SpeechEndpoint): SpeechHttpCall {
  const { role, binding, text = '', language } = job;
  const { modelId: model, voice = DEFAULT_VOICE, format, extra = {} } = binding;
  const endpointUrl = (usual: string) => joinProviderUrl(baseUrl, binding.path ?? usual);

  if (binding.protocol === 'openai_audio' && role === 'transcribe') {
    const fields = { model, ...(language && { language }), ...extra };
    const body = { type: 'multipart', fields, fileField: 'file' };
    return { url: endpointUrl('audio/transcriptions'), body, parse: 'openai-transcription' };
  }
  if (binding.protocol === 'openai_audio') {
    const value = { model, input: text, voice, response_format: format ?? 'mp3', ...extra };
    return { url: endpointUrl('audio/speech'), body: { type: 'json', value }, parse: 'bytes' };
  }
  if (binding.protocol !== 'openai_chat_audio') {
    throw unsupported(`unknown speech protocol: ${binding.protocol}`);
  }
  if (role === 'transcribe') throw unsupported('openai_chat_audio does not transcribe');
  const { style, ...others } = extra;
  const messages = [
    ...(style === undefined ? [] : [{ role: 'user', content: style }]),
    { role: 'assistant', content: text },
  ];
  const value = { model, messages, audio: { format: format ?? 'wav', voice }, ...others };
  return {
    url: endpointUrl('chat/completions'),
    body: { type: 'json', value },
    parse: 'openai-chat-audio',
  };
}
