/** What the user says, written down by the service. */
export { voiceFailure } from './failures.ts';
export { registerVoiceIpc } from './requests.ts';
export { createTranscriberPreparation, type PrepareTranscriber } from './transcriber.ts';
export { createVoiceService, type VoiceService } from './voice.ts';
