/** Turns values into text and back, so that what arrives is a copy. */
export interface Copies {
  /**
   * Plain data and byte arrays arrive whole. What cannot be copied is left out, as in JSON. A
   * function travels as the number that `numberOf` gives it; without one it is left out too.
   */
  encode(value: unknown, numberOf?: (value: object) => number | undefined): string;
  decode(text: string, functionOf?: (number: number) => unknown): unknown;
}

/**
 * Runs in the main process, in those of plugins and, as source text, in pages: it may use nothing from
 * outside itself.
 *
 * Nearly every value is plain JSON and is left to the engine. The others carry `MARK`, a key that
 * real data hardly ever has; an object that does have it is wrapped as well.
 */
export function createCopies(): Copies {
  const MARK = '\u0000';
  const MARK_IN_TEXT = '"\\u0000":';
  const { stringify, parse } = JSON;
  const isArray = Array.isArray;
  const { getPrototypeOf, entries, fromEntries } = Object;

  // Also true of what was made in another frame or context.
  const kindOf = (value: object): string => Object.prototype.toString.call(value);

  const isBytes = (value: object): value is ArrayBuffer | ArrayBufferView =>
    ArrayBuffer.isView(value) || kindOf(value) === '[object ArrayBuffer]';

  const toBase64 = (value: ArrayBuffer | ArrayBufferView): string => {
    const bytes = ArrayBuffer.isView(value)
      ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      : new Uint8Array(value);
    if ('toBase64' in bytes && typeof bytes.toBase64 === 'function') return bytes.toBase64();
    let text = '';
    for (let start = 0; start < bytes.length; start += 0x8000) {
      text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
    }
    return btoa(text);
  };

  const fromBase64 = (text: string): Uint8Array => {
    if ('fromBase64' in Uint8Array && typeof Uint8Array.fromBase64 === 'function') {
      return Uint8Array.fromBase64(text);
    }
    return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  };

  // Deep values take the careful way too: there a circle comes to an end.
  const isPlain = (value: unknown, depth: number): boolean => {
    if (typeof value === 'string' || typeof value === 'boolean' || value === null) return true;
    if (typeof value === 'number') return Number.isFinite(value);
    if (typeof value !== 'object' || depth > 100) return false;
    if (isArray(value)) {
      for (const item of value) if (!isPlain(item, depth + 1)) return false;
      return true;
    }
    const prototype = getPrototypeOf(value);
    if (prototype !== null && getPrototypeOf(prototype) !== null) return false;
    for (const key in value) {
      const field = (value as Record<string, unknown>)[key];
      if (key === MARK || (field !== undefined && !isPlain(field, depth + 1))) return false;
    }
    return true;
  };

  return {
    encode(value, numberOf) {
      const above = new Set<unknown>();
      const wrap = (kind: string, content?: unknown) => ({ [MARK]: kind, content });
      const convert = (current: unknown, isTold = false): unknown => {
        if (current === undefined) return wrap('undefined');
        if (typeof current === 'number' && !Number.isFinite(current)) {
          return wrap('number', String(current));
        }
        if (typeof current === 'bigint') return String(current);
        const number =
          typeof current === 'function' || (typeof current === 'object' && current !== null)
            ? numberOf?.(current)
            : undefined;
        if (number !== undefined) return wrap('function', number);
        if (typeof current === 'function' || typeof current === 'symbol') return undefined;
        if (typeof current !== 'object' || current === null) return current;
        if (isBytes(current)) return wrap('bytes', toBase64(current));
        if (kindOf(current) === '[object Date]') return wrap('date', String(Number(current)));
        if (above.has(current)) return undefined;
        above.add(current);
        // As in JSON, what it answers isn't asked again: that may be its copy.
        const { toJSON } = current as { toJSON?: unknown };
        const told = typeof toJSON === 'function' && !isTold ? toJSON.call(current) : current;
        let copy: unknown;
        if (told !== current) copy = convert(told, true);
        else if (isArray(current)) copy = current.map((item) => convert(item));
        else {
          const fields = entries(current).filter(([, field]) => field !== undefined);
          if (kindOf(current) === '[object Error]') {
            const { name, message } = current as Error;
            fields.unshift(['name', name], ['message', message]);
          }
          copy = fromEntries(fields.map(([key, field]) => [key, convert(field)]));
          if (MARK in current) copy = wrap('object', entries(copy as object));
        }
        above.delete(current);
        return copy;
      };
      return stringify(isPlain(value, 0) ? value : convert(value));
    },

    decode(text, functionOf) {
      // A stranger may send lists in the place of a text, and to make one of them can take minutes.
      const textOf = (value: unknown): string => {
        if (typeof value === 'string') return value;
        throw new TypeError('a text is missing');
      };
      const revive = (value: unknown): unknown => {
        if (typeof value !== 'object' || value === null) return value;
        const fields = value as Record<string, unknown>;
        const { content } = fields;
        switch (isArray(value) ? undefined : fields[MARK]) {
          case 'undefined':
            return undefined;
          case 'number':
            return Number(textOf(content));
          case 'bytes':
            return fromBase64(textOf(content));
          case 'date':
            return new Date(Number(textOf(content)));
          case 'function':
            return functionOf?.(Number(content));
          case 'object':
            return fromEntries(
              (content as [string, unknown][]).map(([key, field]) => [textOf(key), revive(field)]),
            );
        }
        for (const key in fields) fields[key] = revive(fields[key]);
        return value;
      };
      const value = parse(text);
      return text.includes(MARK_IN_TEXT) ? revive(value) : value;
    },
  };
}
