export const SAMPLE_RATE = 16_000;
/** Of a voice message. */
export const MAX_SECONDS = 120;
