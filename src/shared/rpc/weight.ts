import { MAX_NDJSON_FRAME_BYTES } from './lines.ts';

/**
 * What a line of JSON may weigh that comes from a program which nobody trusts: 32 MB of bytes, or half a
 * million members of objects. Who reads it would stand still for more. No character takes more than
 * three bytes, so a reader of lines takes any line up to it.
 */
const MAX_WEIGHT = MAX_NDJSON_FRAME_BYTES / 3;
/** What begins a list, an object or a member of one; a comma between two values costs less. */
const PART_WEIGHT = 64;
const COMMA_WEIGHT = 16;

/**
 * What reading a line takes; nothing for one that takes too much. Each character counts, and signs
 * outside of texts more.
 */
export function weightOf(line: string): number | undefined {
  let weight = line.length;
  let isInText = false;
  for (let at = 0; at < line.length && weight <= MAX_WEIGHT; at += 1) {
    const sign = line[at];
    if (sign === '"') isInText = !isInText;
    else if (sign === '\\') at += 1;
    else if (isInText) continue;
    else if (sign === ',') weight += COMMA_WEIGHT;
    else if (sign === '[' || sign === '{' || sign === ':') weight += PART_WEIGHT;
  }
  return weight > MAX_WEIGHT ? undefined : weight;
}
