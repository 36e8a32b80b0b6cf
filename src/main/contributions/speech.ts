import type { SpeechRole } from '#shared/speech';

/** How the answer of a speech provider is read. */
export const SPEECH_HTTP_PARSE = [
  'bytes',
  'json-text',
  'json-path',
  'openai-transcription',
  'openai-chat-audio',
] as const;

/**
 * A request to the speech provider that an adapter describes, as its plugin has written it: only
 * `url` and `parse` were checked. Whoever sends it keeps it to the provider's address, and adds the
 * key, which no plugin sees.
 */
export interface SpeechHttpCall {
  url: string;
  /** "POST" when missing. */
  method?: unknown;
  headers?: unknown;
  /**
   * `type` is "json" with `value`, "raw" with `mimeType` and `bytes`, or "multipart" with `fields` and
   * `fileField`, which names the field for the recording.
   */
  body?: unknown;
  parse: (typeof SPEECH_HTTP_PARSE)[number];
  /** With dots. */
  jsonPath?: unknown;
}

/** The reply of a plugin's adapter to a job. */
export type SpeechAdapterReply =
  | { kind: 'text'; text: string }
  /** `data` in Base64. */
  | { kind: 'audio'; mimeType: string; data: string }
  /** The adapter leaves the request to the application. */
  | { kind: 'http'; call: SpeechHttpCall };

/** A protocol that the speech service can speak through a plugin. */
export interface PluginSpeechAdapter {
  /** The plugin that it came with. */
  pluginId: string;
  protocol: string;
  label: string;
  roles: SpeechRole[];
  /** Has the plugin work on a job: text to speak, or a recording to write down. */
  handle(role: SpeechRole, job: Record<string, unknown>): Promise<SpeechAdapterReply>;
}
