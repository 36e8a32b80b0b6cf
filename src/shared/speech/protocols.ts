export const SPEECH_ROLES = ['transcribe', 'synthesize'] as const;
export type SpeechRole = (typeof SPEECH_ROLES)[number];

/** The form of a speech protocol's name, built in or brought by a plugin. */
export const SPEECH_PROTOCOL_PATTERN = /^[a-z][a-z0-9._-]{0,63}$/;

/** Larger audio is refused before it is sent. */
export const MAX_SPEECH_INPUT_BYTES = 25_000_000;

/** Larger synthesised audio is answered as a file only, not inline. */
export const MAX_SPEECH_TTS_DATA_URL_BYTES = 8_000_000;

export const BUILTIN_SPEECH_PROTOCOLS = {
  openai_audio: { label: 'OpenAI Audio', roles: ['transcribe', 'synthesize'] },
  openai_chat_audio: { label: 'Chat Completions Audio', roles: ['synthesize'] },
} as const satisfies Record<string, { label: string; roles: readonly SpeechRole[] }>;

export const BUILTIN_SPEECH_PROTOCOL_IDS = Object.keys(
  BUILTIN_SPEECH_PROTOCOLS,
) as (keyof typeof BUILTIN_SPEECH_PROTOCOLS)[];
