import type { RecordingOptions } from '#platform';

export const SAMPLE_RATE = 16_000;
export const FRAME_LENGTH = 512;

/** What the thread is started for, unless it is to name the devices. */
export type Listening = Pick<RecordingOptions, 'device'>;

/** What it tells. */
export type Heard = { devices: string[] } | { isOpen: boolean } | { frame: Int16Array };
