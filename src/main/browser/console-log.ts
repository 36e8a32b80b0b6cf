import { record, textOf } from '#shared/values';

export interface BrowserConsoleMessage {
  type: string;
  text: string;
  /** Milliseconds since 1970. */
  timestamp: number;
}

/** The last that a page has said to its console, or the browser about it. */
export interface ConsoleLog {
  /** Takes an event of the debugging protocol, if it is about the console. */
  hear(method: string, params: unknown): void;
  note(type: string, text: string): void;
  last(count?: number): BrowserConsoleMessage[];
}

const MAX_CONSOLE_MESSAGES = 100;
const DEFAULT_COUNT = 50;
const MAX_TEXT_LENGTH = 4_000;

/** A value that was logged. */
function wordsOf(argument: unknown): string {
  const fields = record(argument);
  if (!fields) return String(argument);
  const { value, description, type } = fields;
  if (value !== undefined) return String(value);
  return textOf(description, textOf(type));
}

/** The source position of a console message, when it is known. */
const placeOf = ({ url, lineNumber }: Record<string, unknown>) =>
  typeof url === 'string' && url
    ? ` (${url}${typeof lineNumber === 'number' ? `:${lineNumber + 1}` : ''})`
    : '';

export function createConsoleLog(): ConsoleLog {
  let messages: BrowserConsoleMessage[] = [];

  function note(type: string, text: string): void {
    const message = { type, text: text.slice(0, MAX_TEXT_LENGTH), timestamp: Date.now() };
    messages = [...messages.slice(1 - MAX_CONSOLE_MESSAGES), message];
  }

  return {
    note,
    hear(method, params) {
      const fields = record(params) ?? {};
      if (method === 'Runtime.consoleAPICalled') {
        const words = Array.isArray(fields.args) ? fields.args.map(wordsOf) : [];
        note(textOf(fields.type, 'log'), words.filter(Boolean).join(' '));
      } else if (method === 'Runtime.exceptionThrown') {
        const details = record(fields.exceptionDetails) ?? {};
        const thrown = textOf(record(details.exception)?.description, textOf(details.text));
        // The description has the stack, and with it the place.
        note('error', /\n[^\S\n]+at /.test(thrown) ? thrown : thrown + placeOf(details));
      } else if (method === 'Log.entryAdded') {
        const entry = record(fields.entry) ?? {};
        // The browser asks for it by itself.
        if (String(entry.url).endsWith('/favicon.ico')) return;
        note(textOf(entry.level, 'log'), `${textOf(entry.text)}${placeOf(entry)}`);
      }
    },
    last(count = DEFAULT_COUNT) {
      const wanted = Math.floor(count) || DEFAULT_COUNT;
      return messages.slice(-Math.min(MAX_CONSOLE_MESSAGES, Math.max(1, wanted)));
    },
  };
}
