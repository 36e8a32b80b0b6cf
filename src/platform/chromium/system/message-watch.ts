import { MAX_MESSAGE_WEIGHT, WEIGHTS } from '#shared/values';

/*
 * Weighs messages by their bytes, before the runtime makes values of them: a few bytes can stand for
 * a list with a hundred million empty places, and nothing catches the end for want of memory that
 * follows. The format is the engine's own. What no script writes by itself is refused.
 */

/** All that a message may carry, as signs of two bytes, and more. */
const MAX_BYTES = 3 * MAX_MESSAGE_WEIGHT;
/** The only version of the format that this runtime writes; earlier ones have other rules. */
const VERSION = 15;
/** A longer whole number would take long to write down. */
const MAX_NUMBER_BYTES = 64 * 1024;

const END_OF_ERROR = '.';
/** How lists, objects, maps and sets end: with a sign, and so many numbers. */
const ENDS: Readonly<Record<string, [sign: string, numbers: number]>> = {
  o: ['{', 1],
  A: ['$', 2],
  a: ['@', 2],
  ';': [':', 1],
  "'": [',', 1],
};

/** Fails for a message that would weigh too much, or is none. */
function assertBearable(bytes: Uint8Array): void {
  let at = 0;
  let weight = 0;

  function add(more: number): void {
    weight += more;
    if (weight > MAX_MESSAGE_WEIGHT) throw new Error('it sends more than it may at once');
  }
  function fail(): never {
    throw new Error('it sends something unreadable');
  }
  function readNumber(): number {
    let value = 0;
    for (let factor = 1; factor <= 128 ** 4; factor *= 128) {
      const byte = bytes[at++] ?? fail();
      value += (byte % 128) * factor;
      if (byte < 128) return value < 2 ** 32 ? value : fail();
    }
    return fail();
  }
  function readSign(): string {
    while (bytes[at] === 0) at += 1;
    return String.fromCharCode(bytes[at++] ?? fail());
  }
  const skip = (length: number) => {
    at += length;
  };
  function skipWholeNumber(): void {
    // The lowest bit tells whether it is negative.
    const length = readNumber() >> 1;
    skip(length >= 0 && length <= MAX_NUMBER_BYTES ? length : fail());
  }
  function skipNumbers(count: number): void {
    for (let n = 0; n < count; n += 1) readNumber();
  }

  function readParts(end: string): void {
    for (let sign = readSign(); sign !== end; sign = readSign()) readValue(sign);
  }
  function readError(): void {
    for (let sign = readSign(); sign !== END_OF_ERROR; sign = readSign()) {
      // The message, the stack and the cause. All else is the kind of error.
      if ('msc'.includes(sign)) readValue(readSign());
      else if (!'ERFSTU'.includes(sign)) fail();
    }
  }

  /** What is no object. */
  function readSimple(sign: string): boolean {
    if ('IU^'.includes(sign)) skipNumbers(1);
    else if (sign === 'N') skip(8);
    else if ('"cS'.includes(sign)) skip(readNumber());
    else if (sign === 'Z') skipWholeNumber();
    else return '_0TF-'.includes(sign);
    return true;
  }

  function readObject(sign: string): void {
    switch (sign) {
      // Values in the form of objects, and dates.
      case 'x':
      case 'y':
        break;
      case 'D':
      case 'n':
        skip(8);
        break;
      case 'z':
        skipWholeNumber();
        break;
      case 's':
        readValue(readSign());
        break;
      case 'R':
        readValue(readSign());
        skipNumbers(1);
        break;
      case 'r':
        readError();
        break;
      case 'B':
        skip(readNumber());
        break;
      case '~': {
        // Bytes with room for more.
        const length = readNumber();
        add(readNumber());
        skip(length);
        break;
      }
      case '\\':
        // Bytes, which have a kind and a length; or an object of the runtime, by its fields.
        if (readNumber() === 0) {
          skipNumbers(1);
          skip(readNumber());
        } else readValue(readSign());
        break;
      default:
        fail();
    }
  }

  function readValue(sign: string): void {
    add(WEIGHTS.place);
    if (readSimple(sign)) return;
    add(WEIGHTS.object);
    const end = ENDS[sign];
    if (!end) {
      readObject(sign);
      return;
    }
    if (sign === 'A' || sign === 'a') add(WEIGHTS.place * readNumber());
    readParts(end[0]);
    skipNumbers(end[1]);
  }

  if (readSign() !== '\xff' || readNumber() !== VERSION) fail();
  readValue(readSign());
}

/**
 * Reads along in what arrives from a process. Fails with a reason as soon as there is a message that
 * this process should not read. Each begins with its length.
 */
export function createMessageWatch(): (chunk: Uint8Array) => void {
  let waiting: Uint8Array[] = [];
  let size = 0;
  let awaited = 4;

  return (chunk) => {
    waiting.push(chunk);
    size += chunk.length;
    if (size < awaited) return;
    const [first = chunk, ...more] = waiting;
    const bytes = more.length === 0 ? first : Buffer.concat(waiting, size);
    const view = new DataView(bytes.buffer, bytes.byteOffset, size);
    let from = 0;
    while (size - from >= 4) {
      awaited = 4 + view.getUint32(from);
      if (awaited > MAX_BYTES) throw new Error('it sends a message without an end');
      if (size - from < awaited) break;
      assertBearable(bytes.subarray(from + 4, from + awaited));
      from += awaited;
      awaited = 4;
    }
    size -= from;
    waiting = size > 0 ? [bytes.subarray(from)] : [];
  };
}
