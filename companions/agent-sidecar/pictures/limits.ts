/** Services refuse larger ones when many pictures come in one request. */
export const MAX_SIDE = 2_000;

/** Services take no more pictures in one request. */
export const MAX_IMAGES = 100;

/** Dozens of them have room in every request. */
export const MAX_PICTURE_BYTES = 300_000;
