/*
 * Carries out transcription and synthesis for sessions. Both take the role's binding from the
 * settings, the provider and its key from the host, and the session's folder, and then let runJob
 * get the result from a plugin's adapter or over HTTP. Settings and protocols are read anew on
 * each call, so changes count at once and the service keeps no copy that could go stale.
 */
import type { Contributions } from '#main/contributions';
import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { CodedError } from '#shared/errors';
import type { SpeechProtocolEntry, SpeechRequests, SpeechStatus } from '#shared/ipc';
import {
  BUILTIN_SPEECH_PROTOCOL_IDS,
  BUILTIN_SPEECH_PROTOCOLS,
  MAX_SPEECH_TTS_DATA_URL_BYTES,
  type SpeechBinding,
  type SpeechRole,
  type SpeechSettings,
} from '#shared/speech';
import { withoutEnd } from '#shared/values';
import { builtinSpeechCall } from './builtin.ts';
import { invalid, unsupported, wrongAnswer } from './failures.ts';
import { readAudio, scratchDir, writeSpeech } from './files.ts';
import { executeSpeechHttp } from './http-call.ts';
import type { SpeechEndpoint, SpeechJob, SpeechResult } from './jobs.ts';

/**
 * The members of a request, all optional, so the service itself has to check or fill in what is
 * missing.
 */
type Input<Key extends keyof SpeechRequests> = Partial<
  NonNullable<Parameters<SpeechRequests[Key]>[0]>
>;

/** Turns recordings of sessions into text, and text into recordings. Nothing is sent twice. */
export interface SpeechService {
  /** Never fails. */
  status(): Promise<SpeechStatus>;
  transcribe(input: Input<'speechTranscribe'>): Promise<{ text: string }>;
  /**
   * The path is given in each answer; the data URL is left out when the audio is too large for it.
   */
  synthesize(
    input: Input<'speechSynthesize'>,
  ): Promise<ReturnType<SpeechRequests['speechSynthesize']>>;
}

export interface SpeechOptions {
  dataDir: string;
  /**
   * getHost may give no host, which status accepts; the jobs use host.
   */
  backends: Pick<Backends, 'getHost' | 'host'>;
  contributions: Pick<Contributions, 'find' | 'list'>;
  logger: Pick<Logger, 'app'>;
}

const unsupportedRole = (role: SpeechRole) =>
  unsupported(`speech protocol does not support ${role}`);

const builtinSpeechProtocols = (): SpeechProtocolEntry[] =>
  BUILTIN_SPEECH_PROTOCOL_IDS.map((id) => {
    const { label, roles } = BUILTIN_SPEECH_PROTOCOLS[id];
    // The roles are copied, so changing an entry does not change the shared constant.
    return { id, label, roles: [...roles], source: 'builtin' };
  });

export function createSpeechService(options: SpeechOptions): SpeechService {
  const { dataDir, backends, contributions, logger } = options;

  const protocolCatalog = (): SpeechProtocolEntry[] => [
    ...builtinSpeechProtocols(),
    ...contributions.list('speechAdapters').map(({ protocol: id, label, roles, pluginId }) => ({
      id,
      label,
      roles,
      source: 'plugin' as const,
      pluginId,
    })),
  ];
  // A builtin protocol and a plugin's may share an id; one entry that has the role is enough.
  const isSpoken = (protocol: string, role: SpeechRole) =>
    protocolCatalog().some(({ id, roles }) => id === protocol && roles.includes(role));

  // Fails with SPEECH_NOT_CONFIGURED without a binding, and with SPEECH_PROTOCOL_UNSUPPORTED when
  // no listed protocol of that id has the role, as when its plugin is gone.
  async function bindingFor(role: SpeechRole): Promise<SpeechBinding> {
    const binding = (await backends.host().call('settings.get')).speech?.[role];
    if (!binding) throw new CodedError('SPEECH_NOT_CONFIGURED', `${role} is not configured`);
    if (!isSpoken(binding.protocol, role)) throw unsupportedRole(role);
    return binding;
  }

  async function resolveEndpoint({ providerId }: SpeechBinding): Promise<SpeechEndpoint> {
    const { provider } = await backends.host().call('providers.get', { id: providerId });
    // Only an explicit false turns a provider off; a missing enabled counts as on.
    if (!provider || provider.enabled === false) {
      throw new CodedError('NOT_FOUND', 'speech provider is missing');
    }
    const { value } = await backends.host().call('providers.getSecret', { id: provider.id });
    const baseUrl = withoutEnd(provider.baseUrl ?? '', '/');
    // An empty key is allowed: executeSpeechHttp then sends no authorization header.
    return { providerId: provider.id, baseUrl, apiKey: value ?? '' };
  }

  /** The plugin that brought a protocol describes the request or does the job; it gets no key. */
  async function runJob(job: SpeechJob, endpoint: SpeechEndpoint): Promise<SpeechResult> {
    const { role, binding, text, language, audio } = job;
    // Called only where a request is about to be sent, because a plugin that answers with text or
    // audio itself needs no base URL.
    const assertAddress = () => {
      if (!endpoint.baseUrl) throw invalid('speech provider has no base URL');
    };
    // An adapter goes before a builtin protocol of the same id.
    const adapter = contributions.find('speechAdapters', binding.protocol);
    if (!adapter) {
      assertAddress();
      return executeSpeechHttp(builtinSpeechCall(job, endpoint), endpoint, job);
    }
    // The check in bindingFor may have been met by a builtin entry of the same id. If an adapter
    // for openai_audio only transcribes, synthesis passes there and is refused here.
    if (!adapter.roles.includes(role)) throw unsupportedRole(role);
    const { modelId, voice, format, extra } = binding;
    // The recording is handed over as base64 text. The language comes only along with it, so a
    // plugin that synthesizes gets neither.
    const reply = await adapter.handle(role, {
      modelId,
      voice,
      format,
      extra,
      text,
      ...(audio && {
        language,
        audio: {
          mimeType: audio.mimeType,
          data: Buffer.from(audio.bytes).toString('base64'),
        },
      }),
    });
    if (reply.kind === 'text') return reply;
    if (reply.kind === 'audio') {
      const { mimeType, data } = reply;
      return { kind: 'audio', mimeType, bytes: Buffer.from(data, 'base64') };
    }
    assertAddress();
    return executeSpeechHttp(reply.call, endpoint, job);
  }

  // Records the protocol and the provider, but neither the text nor the path of a file.
  const log = (message: string, { protocol, providerId }: SpeechBinding) =>
    logger.app('provider', 'info', message, { data: { protocol, providerId } });

  return {
    async status() {
      const host = backends.getHost();
      // Without a host, or when the call rejects, the settings count as empty: both roles then
      // show as not configured, and the protocols are still listed.
      const speech: SpeechSettings = await Promise.resolve(host?.call('settings.get')).then(
        (settings) => settings?.speech ?? {},
        () => ({}),
      );
      const statusOf = (role: SpeechRole) => {
        const binding = speech[role];
        if (!binding) return { configured: false, available: false };
        const { providerId, modelId, protocol } = binding;
        // Says only that the protocol is known for the role. Whether the provider exists or has a
        // key is found out when a job runs.
        const available = isSpoken(protocol, role);
        return { configured: true, available, providerId, modelId, protocol };
      };
      return {
        transcribe: statusOf('transcribe'),
        synthesize: statusOf('synthesize'),
        protocols: protocolCatalog(),
      };
    },

    async transcribe({ sessionId, path = '', mimeType, language }) {
      const binding = await bindingFor('transcribe');
      const endpoint = await resolveEndpoint(binding);
      const folder = await scratchDir(backends.host(), dataDir, sessionId);
      const audio = await readAudio(folder, path, mimeType);
      const result = await runJob({ role: 'transcribe', binding, language, audio }, endpoint);
      // An adapter may answer with either kind whatever the role, so the kind is checked before
      // use.
      if (result.kind !== 'text') {
        throw wrongAnswer('speech adapter did not return text');
      }
      log('speech transcribed', binding);
      return { text: result.text };
    },

    async synthesize({ sessionId, text: given = '', voice, format }) {
      const text = given.trim();
      if (!text) throw invalid('speech text is required');
      const stored = await bindingFor('synthesize');
      // The voice and format of the request replace the stored ones for this call only. Empty ones
      // are ignored: a stored "ash" stays when the request has ''.
      const binding = { ...stored, ...(voice && { voice }), ...(format && { format }) };
      const endpoint = await resolveEndpoint(binding);
      // Speech costs money, so the place for its file is found first.
      const folder = await scratchDir(backends.host(), dataDir, sessionId);
      const result = await runJob({ role: 'synthesize', binding, text }, endpoint);
      if (result.kind !== 'audio') {
        throw wrongAnswer('speech adapter did not return audio');
      }
      // The file is written whatever the size, so audio that gets no data URL can still be read
      // from the path.
      const path = await writeSpeech(folder, result, binding.format);
      log('speech synthesized', binding);
      const { mimeType, bytes } = result;
      // The limit is compared with the raw bytes; as base64 they grow by a third, 3 bytes becoming
      // 4 characters.
      if (bytes.length > MAX_SPEECH_TTS_DATA_URL_BYTES) return { path, mimeType };
      const data = Buffer.from(bytes).toString('base64');
      return { path, mimeType, dataUrl: `data:${mimeType};base64,${data}` };
    },
  };
}
