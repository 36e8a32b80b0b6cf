/** Dictation into the composer: one recording at a time, told apart by the page's own ids. */
export interface VoiceRequests {
  /**
   * Settles when the microphone is open. "asr.errors.busy" while another recording runs. One that is
   * started without an id is stopped and cancelled without one.
   */
  voiceStart(request?: { requestId: string }): void;
  /** Answers what was said. Called again after a failure that has kept it, tries once more. */
  voiceStop(request?: { requestId: string }): VoiceResult;
  voiceCancel(request?: { requestId: string }): { ok: boolean };
  voiceGetState(): VoiceState;
  voiceGetDevices(): VoiceDevice[];
  /** The settings name another microphone: ends what the former one records. */
  voiceUpdateSettings(): void;
  voiceCheckPermission(): MicrophonePermission;
  voiceRequestPermission(): boolean;
}

export interface VoicePushes {
  voiceStateChanged: VoiceState & { requestId: string };
}

export type MicrophonePermission = 'granted' | 'denied' | 'undetermined';

export interface VoiceState {
  phase: 'idle' | 'preparing' | 'starting' | 'listening' | 'transcribing' | 'done' | 'error';
  /** Recorded so far; in phase "error", what is kept of it. */
  durationSeconds: number;
  /** Of the last moment, from 0 to 1. */
  volumeLevel: number;
  /** The key of a text, in phase "error". */
  error?: string;
  result?: VoiceResult;
}

export interface VoiceResult {
  text: string;
  speechSeconds: number;
  transcribeSeconds: number;
  language: string;
}

export interface VoiceDevice {
  deviceId: string;
  label: string;
  isDefault: boolean;
}
