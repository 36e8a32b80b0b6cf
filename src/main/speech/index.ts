/** Speech of sessions, by providers that the user has chosen and protocols that plugins can add. */
export { registerSpeechIpc } from './requests.ts';
export { createSpeechService } from './speech.ts';
