/** Dictation through the microphone of this machine. */
export interface VoiceService {
  /** Ends a running capture without a result. */
  cancel(): void;
  dispose(): void;
}

/** Until dictation is there, nothing ever runs that could be cancelled. */
export function createVoiceService(): VoiceService {
  return { cancel() {}, dispose() {} };
}
