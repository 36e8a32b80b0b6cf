/** Dictation: records the user's speech, and has the service write it down. */
export { voiceFailure } from './failures.ts';
export { registerVoiceIpc } from './requests.ts';
export { type PrepareTranscriber, platformVoiceAuthorization } from './transcriber.ts';
export { createVoiceService, type VoiceService } from './voice.ts';
