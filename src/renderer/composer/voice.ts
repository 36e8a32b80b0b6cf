/*
 * Gathers the calls for dictation, and the subscription to its state, in one object. It keeps no
 * state: each method passes on what `invoke` returns.
 */
import { api, invoke } from '#renderer/foundation';
import type { VoiceState } from '#shared/ipc';

export const IDLE_VOICE_STATE: VoiceState = { phase: 'idle', durationSeconds: 0, volumeLevel: 0 };

/** Dictation. Its failures say by the key of a text what went wrong. */
export const voiceApi = {
  // The caller makes up the `requestId`; stopping or cancelling has to name the one that the
  // recording was started with.
  start: (requestId: string) => invoke('voiceStart', { requestId }),
  stop: (requestId: string) => invoke('voiceStop', { requestId }),
  cancel: (requestId: string) => invoke('voiceCancel', { requestId }),
  getState: () => invoke('voiceGetState'),
  getDevices: () => invoke('voiceGetDevices'),
  updateSettings: () => invoke('voiceUpdateSettings'),
  checkPermission: () => invoke('voiceCheckPermission'),
  requestPermission: () => invoke('voiceRequestPermission'),
  onStateChanged: api.onVoiceStateChanged,
};
