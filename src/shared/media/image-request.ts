/*
 * Turns the untyped arguments of an image request into a flat list with one entry per image. The
 * outer shape is checked first, then each item in turn, which is copied as often as its count
 * says. The first broken rule throws, so a caller gets the whole list or nothing. The variant for
 * prompts passes through the same checks.
 */
import { CodedError } from '#shared/errors';
import { record } from '#shared/values';

/** Images that one request may make, however they are spread over its items. */
export const MAX_GENERATED_IMAGES = 10;

const MAX_PROMPT_LENGTH = 32_000;
const MAX_INPUT_IMAGES = 4;
const MAX_REFERENCE_LENGTH = 4096;

/** One image to make. */
export interface ImageGenerationItem {
  prompt: string;
  /** Local images to edit; absent when the image is made from the prompt alone. */
  images?: string[];
}

/**
 * The length is taken before trimming, so blanks around a text count towards its limit.
 */
const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= maxLength;

/**
 * Number.isInteger() is false for "2", so a count in text form is refused.
 */
const isCount = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_GENERATED_IMAGES;

const isReferences = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length <= MAX_INPUT_IMAGES &&
  value.every((reference) => isText(reference, MAX_REFERENCE_LENGTH));

/**
 * The assertion narrows the checked value for the type checker, so the code after a call needs no
 * casts.
 */
function check(valid: boolean, message: string): asserts valid {
  if (!valid) throw new CodedError('INVALID_ARGUMENT', message);
}

/** The arguments of the image tool, with one entry for every image that they ask for. */
export function imageGenerationItems(request: unknown): ImageGenerationItem[] {
  const fields = record(request);
  check(fields !== undefined, 'items are required');
  const { items } = fields;
  check(
    Array.isArray(items) && items.length >= 1 && items.length <= MAX_GENERATED_IMAGES,
    `items must contain 1–${MAX_GENERATED_IMAGES} entries`,
  );

  const expanded: ImageGenerationItem[] = [];
  for (const value of items) {
    const item = record(value);
    check(item !== undefined, 'invalid image item');
    const { prompt, count = 1, images } = item;
    // Here null means no images, while the default of count replaces undefined alone: a count of
    // null is refused.
    const references = images ?? [];
    check(
      isText(prompt, MAX_PROMPT_LENGTH),
      `prompt must contain 1–${MAX_PROMPT_LENGTH} characters`,
    );
    check(isCount(count), `count must be an integer from 1 to ${MAX_GENERATED_IMAGES}`);
    check(
      isReferences(references),
      `images must contain at most ${MAX_INPUT_IMAGES} local image paths`,
    );
    for (let copy = 0; copy < count; copy += 1) {
      expanded.push({
        prompt: prompt.trim(),
        ...(references.length > 0 && { images: references.map((path) => path.trim()) }),
      });
    }
    // Checked after each item, so the list never holds more than 20 entries: up to 10 from before
    // and 10 from this item.
    check(
      expanded.length <= MAX_GENERATED_IMAGES,
      `at most ${MAX_GENERATED_IMAGES} images may be generated per batch`,
    );
  }
  return expanded;
}

export function imageGenerationPrompts(request: unknown): string[] {
  return imageGenerationItems(request).map(({ prompt }) => prompt);
}
