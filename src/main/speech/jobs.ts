import type { SpeechBinding, SpeechRole } from '#shared/speech';

/** The provider that does a job. */
export interface SpeechEndpoint {
  providerId: string;
  /** Without slashes at its end; empty when the provider has none. */
  baseUrl: string;
  apiKey: string;
}

export interface SpeechAudio {
  filename: string;
  mimeType: string;
  bytes: Uint8Array<ArrayBuffer>;
}

/** Something to say, or a recording to write down. */
export interface SpeechJob {
  role: SpeechRole;
  binding: SpeechBinding;
  text?: string;
  language?: string | undefined;
  audio?: SpeechAudio;
}

export type SpeechResult =
  { kind: 'text'; text: string } | { kind: 'audio'; mimeType: string; bytes: Uint8Array };
