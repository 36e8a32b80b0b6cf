import type { SpeechRole } from '#shared/speech';

/** Speech of sessions, by the providers that the settings name. */
export interface SpeechRequests {
  speechGetStatus(): SpeechStatus;
  /** Writes down what is said in a file of the session. */
  speechTranscribe(request?: {
    sessionId: string;
    path: string;
    mimeType?: string;
    /** The spoken language, as a hint for the provider. */
    language?: string;
  }): { text: string };
  /** Says a text, into a new file of the session. */
  speechSynthesize(request?: {
    sessionId: string;
    text: string;
    voice?: string;
    format?: string;
  }): SynthesizedSpeech;
}

export interface SpeechStatus extends Record<SpeechRole, SpeechRoleStatus> {
  /** All that there are at the moment, also those of plugins. */
  protocols: SpeechProtocolEntry[];
}

export interface SpeechRoleStatus {
  configured: boolean;
  /** Whether the application or a plugin speaks the protocol. */
  available: boolean;
  providerId?: string;
  modelId?: string;
  protocol?: string;
}

export interface SpeechProtocolEntry {
  id: string;
  label: string;
  roles: SpeechRole[];
  source: 'builtin' | 'plugin';
  pluginId?: string;
}

export interface SynthesizedSpeech {
  path: string;
  mimeType: string;
  /** The audio itself, unless it is large. */
  dataUrl?: string;
}
