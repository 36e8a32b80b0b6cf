/*
 * Defines what the agent may ask of the media tool, and checks untrusted arguments against it.
 * `parsePlatformMediaInput` first unwraps an optional envelope, then finds the operation, whose
 * entry in a table says which fields may be present. Only then are lengths, ranges, choices and
 * references checked, and the rules on which fields must be there. The first broken rule throws
 * `INVALID_ARGUMENT`; otherwise the same object is answered, unchanged and not copied.
 */
import { CodedError } from '#shared/errors';
import { IMAGE_RATIOS, VIDEO_RATIOS } from '#shared/media';
import { PLATFORM_VIDEO_MODEL } from '#shared/models';
import { type JsonRecord, record, stringOf } from '#shared/values';

export type MediaOperation =
  'image' | 'image-download' | 'video-create' | 'video-status' | 'video-download' | 'billing';

/**
 * The order counts: references are prepared in it, pictures first.
 */
export const REFERENCE_FIELDS = ['images', 'videos', 'audios'] as const;
export type ReferenceField = (typeof REFERENCE_FIELDS)[number];

/**
 * All but `operation` is optional in the type. Which fields an operation needs or forbids is
 * checked only at run time.
 */
export interface PlatformMediaRequest extends Partial<Record<ReferenceField, string[]>> {
  operation: MediaOperation;
  prompt?: string;
  model?: string;
  count?: number;
  seconds?: number;
  resolution?: string;
  ratio?: string;
  taskId?: string;
  receipt?: string;
}

type Field = Exclude<keyof PlatformMediaRequest, 'operation'>;

/**
 * A field that is missing from an operation's list is refused, not ignored. A new field must be
 * added here as well as to the interface.
 */
const PLATFORM_MEDIA_FIELDS: Record<MediaOperation, readonly Field[]> = {
  image: ['prompt', 'model', 'count', 'images', 'ratio'],
  'image-download': ['receipt'],
  'video-create': [
    'prompt',
    'model',
    'images',
    'videos',
    'audios',
    'seconds',
    'resolution',
    'ratio',
  ],
  'video-status': ['taskId', 'receipt'],
  'video-download': ['taskId', 'receipt'],
  billing: ['taskId', 'receipt'],
};

/**
 * Counted in UTF-16 units, not bytes. For `taskId` the pattern below is stricter and allows 160
 * characters.
 */
const MAX_LENGTHS = {
  prompt: 32_768,
  model: 200,
  ratio: 200,
  resolution: 200,
  taskId: 200,
  receipt: 4096,
} satisfies Partial<Record<Field, number>>;

const RESOLUTIONS = ['768P', '2K'];
const MAX_REFERENCES = 16;
/**
 * Bytes of the reference texts themselves. A data URL counts in full, a file only by the length of
 * its path.
 */
const MAX_REFERENCE_BYTES = 240 * 1024 * 1024;

/** Begins with no dash, or the script would take it for an option. */
const TASK_ID = /^[A-Za-z0-9][\w-]{0,159}$/;
export const isTaskId = (value: unknown): value is string =>
  typeof value === 'string' && TASK_ID.test(value);

export const mediaError = (code: string, message: string) => new CodedError(code, message);
export const invalid = (message: string) => mediaError('INVALID_ARGUMENT', message);

/**
 * As an assertion, it also narrows types for the lines that follow, so `unwrap` can use its
 * records without casts.
 */
function check(isRight: boolean, message: string): asserts isRight {
  if (!isRight) throw invalid(message);
}

/**
 * Undefined passes, since the field is optional. Text such as "4" fails, because
 * `Number.isInteger` converts nothing.
 */
const isWhole = (value: unknown, first: number, last: number) =>
  value === undefined ||
  (Number.isInteger(value) && Number(value) >= first && Number(value) <= last);

const isOneOf = (value: unknown, values: readonly string[]) =>
  value === undefined || values.includes(stringOf(value));

/** Some models put the request into an object of its own. */
function unwrap(value: unknown): JsonRecord {
  const fields = record(value);
  check(fields !== undefined, 'PlatformMedia requires an object.');
  // The mere presence of `request` makes it an envelope, even if its value is undefined.
  if (!('request' in fields)) return fields;
  const inner = record(fields.request);
  // Any second member beside the envelope is refused, as it would be unclear which of the two
  // counts.
  check(
    inner !== undefined && Object.keys(fields).length === 1,
    'Use one operation-specific request object; do not mix envelope and legacy fields.',
  );
  return inner;
}

function checkReferences(fields: JsonRecord): void {
  const lists = REFERENCE_FIELDS.flatMap((field) => {
    const list = fields[field];
    if (list === undefined) return [];
    const isList =
      Array.isArray(list) &&
      list.length <= MAX_REFERENCES &&
      list.every((entry) => typeof entry === 'string' && entry !== '' && !entry.includes('\0'));
    check(isList, `References must be arrays of at most ${MAX_REFERENCES} nonempty strings.`);
    return list as string[];
  });
  const bytes = lists.reduce((sum, entry) => sum + Buffer.byteLength(entry), 0);
  // The limit of each list holds for all three together too: 10 pictures and 7 films pass one by
  // one, but 17 references are refused.
  check(
    lists.length <= MAX_REFERENCES && bytes <= MAX_REFERENCE_BYTES,
    'Too many or oversized media references.',
  );
}

/** The arguments of the tool. They cost money, so whatever is not understood is refused. */
export function parsePlatformMediaInput(value: unknown): PlatformMediaRequest {
  const fields = unwrap(value);
  const { operation, prompt, model, ratio, resolution, taskId, receipt } = fields;
  // `hasOwn` keeps out names that objects inherit, such as `constructor`, for which the spread
  // below would not find a list.
  const isKnown = typeof operation === 'string' && Object.hasOwn(PLATFORM_MEDIA_FIELDS, operation);
  check(isKnown, 'Unknown PlatformMedia operation.');
  const allowed: readonly string[] = [
    'operation',
    ...PLATFORM_MEDIA_FIELDS[operation as MediaOperation],
  ];
  // Goes by the keys, so a forbidden field is refused even when its value is undefined.
  for (const field of Object.keys(fields)) {
    check(allowed.includes(field), `Unsupported field for ${operation}: ${field}`);
  }
  // Covers each text field at once. Null and blank text are refused; only undefined counts as left
  // out.
  for (const [field, longest] of Object.entries(MAX_LENGTHS)) {
    const text = fields[field];
    const isText =
      typeof text === 'string' &&
      text.trim() !== '' &&
      text.length <= longest &&
      !text.includes('\0');
    check(text === undefined || isText, `Invalid ${field}.`);
  }
  // These two start something new and need a prompt. The others refer to an earlier order by its
  // task or receipt.
  const isOrder = operation === 'image' || operation === 'video-create';
  check(!isOrder || prompt !== undefined, 'A prompt is required.');
  // Ten is also the most children that `copyImageReceipt` accepts in a batch receipt.
  check(
    isWhole(fields.count, 1, 10),
    'count must be an integer from 1 to 10; each image is billed separately.',
  );
  check(isWhole(fields.seconds, 4, 15), 'seconds must be an integer from 4 to 15.');
  // For pictures, any model name within the length limit passes.
  check(
    operation !== 'video-create' || isOneOf(model, [PLATFORM_VIDEO_MODEL]),
    `Video generation supports ${PLATFORM_VIDEO_MODEL} only.`,
  );
  check(isOneOf(resolution, RESOLUTIONS), 'resolution must be 768P or 2K.');
  // The lists differ: `adaptive` is taken for a film and refused for a picture.
  const ratios = operation === 'image' ? IMAGE_RATIOS : VIDEO_RATIOS;
  check(isOneOf(ratio, ratios), 'Unsupported aspect ratio.');
  checkReferences(fields);
  check(taskId === undefined || isTaskId(taskId), 'Invalid taskId.');
  check(
    operation !== 'image-download' || receipt !== undefined,
    'image-download requires a receipt.',
  );
  check(
    isOrder || taskId !== undefined || receipt !== undefined,
    'A taskId or receipt is required.',
  );
  // The cast rests on the checks above, so a field added to the interface needs its own check
  // here.
  return fields as unknown as PlatformMediaRequest;
}
