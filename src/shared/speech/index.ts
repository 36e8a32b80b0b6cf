export {
  BUILTIN_SPEECH_PROTOCOL_IDS,
  BUILTIN_SPEECH_PROTOCOLS,
  MAX_SPEECH_INPUT_BYTES,
  MAX_SPEECH_TTS_DATA_URL_BYTES,
  SPEECH_PROTOCOL_PATTERN,
  SPEECH_ROLES,
  type SpeechRole,
} from './protocols.ts';
export { type SpeechBinding, type SpeechSettings, validateSpeechSettings } from './settings.ts';
