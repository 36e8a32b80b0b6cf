/** Services refuse larger ones when many pictures come in one request. */
export const MAX_SIDE = 2_000;

/** Dozens of them have room in every request. */
export const MAX_PICTURE_BYTES = 300_000;
