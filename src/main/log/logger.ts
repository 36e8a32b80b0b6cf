import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonRecord } from '#shared/values';
import { categoryForChild, levelForChild } from './child-output.ts';
import {
  consoleLine,
  LEVELS,
  type LogChannel,
  type LogLevel,
  normalizeEventName,
} from './records.ts';
import { DEFAULT_ROOTS, type RedactionRoot, redactString, stripAnsi } from './redaction.ts';
import { RotatingFile } from './rotation.ts';
import { boundData, redactFields, safeJson } from './values.ts';

export interface LoggerOptions {
  dataDir: string;
  /** Records below this level leave no trace. */
  minLevel?: LogLevel;
  /** Print every record, not only errors. On except in a production build. */
  mirrorConsole?: boolean;
}

/**
 * The diagnostic log of the main process: one JSON record a line, a file for each channel and
 * category under "logs" in the data folder. Secrets and local paths are taken out on the way. A
 * record is on disk when the call returns; no call ever fails.
 */
export class Logger {
  readonly logDir: string;
  readonly #roots: RedactionRoot[];
  readonly #minRank: number;
  readonly #mirrorConsole: boolean;
  readonly #files = new Map<string, RotatingFile>();
  /** The last line of each child's output, until its end arrives. */
  readonly #unfinished = new Map<LogChannel, string>();

  /** Fails when the log folder cannot be made. */
  constructor({
    dataDir,
    minLevel = 'info',
    mirrorConsole = process.env.NODE_ENV !== 'production',
  }: LoggerOptions) {
    this.logDir = join(dataDir, 'logs');
    this.#roots = [
      ...DEFAULT_ROOTS,
      { path: dataDir, label: '<data-dir>' },
      { path: this.logDir, label: '<log-dir>' },
    ];
    this.#minRank = LEVELS.indexOf(minLevel);
    this.#mirrorConsole = mirrorConsole;
    mkdirSync(this.logDir, { recursive: true });
  }

  /**
   * `fields.data` holds the details, `fields.event` names the event where the message does not;
   * other fields stand in the record beside the message.
   */
  log(
    channel: LogChannel,
    category: string,
    level: LogLevel,
    message: string,
    fields: JsonRecord = {},
  ): void {
    if (LEVELS.indexOf(level) < this.#minRank) return;
    let json: string;
    try {
      json = safeJson(this.#record(channel, category, level, message, fields));
    } catch {
      return;
    }
    try {
      this.#file(channel, category).append(`${json}\n`);
    } catch {
      // A log that cannot be written must not stop what it reports on.
    }
    if (this.#mirrorConsole || level === 'error') {
      try {
        const print = level === 'error' || level === 'warn' ? console.error : console.log;
        print(consoleLine(channel, category, json));
      } catch {
        // The console is closed.
      }
    }
  }

  app(category: string, level: LogLevel, message: string, fields?: JsonRecord): void {
    this.log('app', category, level, message, fields);
  }

  /** Takes a piece of a child's error output, cut anywhere, and files its lines. */
  child(channel: LogChannel, text: string): void {
    const lines = text.replace(/\r\n?/g, '\n').split('\n');
    lines[0] = (this.#unfinished.get(channel) ?? '') + lines[0];
    this.#unfinished.set(channel, lines.pop() ?? '');
    for (const line of lines) this.#logChildLine(channel, line);
  }

  /** Files the line that a child began and, having ended, will not finish. */
  flushChild(channel: LogChannel): void {
    const line = this.#unfinished.get(channel) ?? '';
    this.#unfinished.delete(channel);
    this.#logChildLine(channel, line);
  }

  #logChildLine(channel: LogChannel, text: string): void {
    const output = stripAnsi(text).trim();
    if (output === '') return;
    this.log(channel, categoryForChild(output), levelForChild(output), 'child process stderr', {
      data: { output },
    });
  }

  #record(
    channel: LogChannel,
    category: string,
    level: LogLevel,
    message: string,
    { data, ...fields }: JsonRecord,
  ): JsonRecord {
    const options = { roots: this.#roots };
    const safeMessage = redactString(message, options);
    const { event, ...further } = redactFields(fields, options);
    return {
      ts: new Date().toISOString(),
      level,
      channel,
      category,
      event: normalizeEventName(String(event ?? safeMessage)),
      message: safeMessage,
      ...further,
      ...(data === undefined ? {} : { data: boundData(data, options) }),
    };
  }

  #file(channel: LogChannel, category: string): RotatingFile {
    const path = join(this.logDir, channel, category);
    const file = this.#files.get(path) ?? new RotatingFile(path);
    this.#files.set(path, file);
    return file;
  }
}
