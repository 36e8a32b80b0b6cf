/*
 * Imitates a microphone that keeps listening: a start pushes one fixed state to the listener
 * registered last, so register it first.
 */
import type { VoicePushes, VoiceState } from '#shared/ipc';

let tell = (_state: VoicePushes['voiceStateChanged']) => {};

/** A microphone that hears somebody speak, without an end. */
export const followVoice = (listener: (payload: unknown) => void) => {
  tell = listener;
};

const SPEAKING: VoiceState = { phase: 'listening', durationSeconds: 14.2, volumeLevel: 0.17 };

export const VOICE_ANSWERS = {
  // The caller's requestId goes into the state, which ties the push to its request.
  voiceStart: ({ requestId }: { requestId: string }) => tell({ ...SPEAKING, requestId }),
  voiceStop: () => new Promise(() => {}),
  voiceCheckPermission: 'granted',
  voiceGetDevices: ['Built-in microphone', 'Headset'].map((label, index) => ({
    deviceId: String(index),
    label,
    isDefault: index === 0,
  })),
};
