/** Dictation: records the user's speech, and has the service write it down. */
export { voiceFailure } from './failures.ts';
export { registerVoiceIpc } from './requests.ts';
export { createTranscriberPreparation, type PrepareTranscriber } from './transcriber.ts';
export { createVoiceService, type VoiceService } from './voice.ts';
