import type { RecordingOptions } from '#platform';

export const CAPTURE_SAMPLE_RATE = 16_000;
export const FRAME_LENGTH = 512;

/** The device to record from. A thread without this only names the devices. */
export type Listening = Pick<RecordingOptions, 'device'>;

/** The messages of the thread. */
export type Heard = { devices: string[] } | { isOpen: boolean } | { frame: Int16Array };
