import { record } from '#shared/values';
import { consoleLine } from './records.ts';
import { redactValue, safeJson } from './values.ts';

/** An error that nobody caught, as it is reported. The process goes on in every case. */
export interface MainProcessErrorRecord {
  kind: StrayErrorKind;
  message: string;
  code: 'NON_ASCII_HTTP_HEADER' | 'EPIPE' | 'UNCAUGHT_EXCEPTION' | 'UNHANDLED_REJECTION';
  /** The cause is known and leaves the process sound. */
  recoverable: boolean;
  detail: string;
}

export type StrayErrorKind = 'uncaughtException' | 'unhandledRejection';

export interface MainProcessErrorSink {
  emit(record: MainProcessErrorRecord): void;
}

const MESSAGES: Record<StrayErrorKind, string> = {
  uncaughtException: 'uncaught exception in main',
  unhandledRejection: 'unhandled promise rejection in main',
};

/** The reading end of a standard stream has gone. */
function isBrokenStream(error: unknown): boolean {
  const code = record(error)?.code;
  return code === 'EPIPE' || code === 'EIO';
}

let stdioGuarded = false;

/** Lets the process outlive its standard streams. Later calls do nothing. */
export function ignoreBrokenStdio(): void {
  if (stdioGuarded) return;
  stdioGuarded = true;
  for (const stream of [process.stdout, process.stderr]) {
    let raised = false;
    stream.on('error', (error) => {
      // Once: the report of the error goes to the same stream, and fails there again.
      if (raised || isBrokenStream(error)) return;
      raised = true;
      throw error;
    });
  }
  for (const name of ['debug', 'info', 'log', 'warn', 'error'] as const) {
    const print = console[name];
    console[name] = (...args: unknown[]) => {
      try {
        print.apply(console, args);
      } catch (error) {
        if (!isBrokenStream(error)) throw error;
      }
    };
  }
}

function classifyMainProcessError(
  kind: StrayErrorKind,
  error: unknown,
): Omit<MainProcessErrorRecord, 'detail'> {
  const message = MESSAGES[kind];
  const reason = record(error)?.message;
  // The HTTP client's words for a header value that no request can carry.
  if (typeof reason === 'string' && reason.includes('Cannot convert argument to a ByteString')) {
    return { kind, message, code: 'NON_ASCII_HTTP_HEADER', recoverable: true };
  }
  if (isBrokenStream(error)) return { kind, message, code: 'EPIPE', recoverable: true };
  const code = kind === 'uncaughtException' ? 'UNCAUGHT_EXCEPTION' : 'UNHANDLED_REJECTION';
  return { kind, message, code, recoverable: false };
}

/** Any thrown value in words. An exception in here would end the process. */
function detailOf(error: unknown): string {
  try {
    if (!(error instanceof Error)) return String(error);
    return error.stack || `${error.name}: ${error.message}`;
  } catch {
    return typeof error;
  }
}

/** Prints the record to the error stream: the way until there is a log, and when it fails. */
function defaultEmit({ kind, message, code, recoverable, detail }: MainProcessErrorRecord): void {
  const json = safeJson({
    ts: new Date().toISOString(),
    level: 'error',
    channel: 'app',
    category: 'runtime',
    event: 'main.process.error',
    message: redactValue(message),
    code: redactValue(code),
    data: redactValue({ kind, recoverable, detail }),
  });
  try {
    console.error(consoleLine('app', 'runtime', json));
  } catch {
    // The error can't be reported anywhere.
  }
}

let sink: MainProcessErrorSink | undefined;

/** Classifies the error and hands it to the sink; answers what was reported. */
export function reportMainProcessError(
  kind: StrayErrorKind,
  error: unknown,
): MainProcessErrorRecord {
  const report = { ...classifyMainProcessError(kind, error), detail: detailOf(error) };
  try {
    if (sink) sink.emit(report);
    else defaultEmit(report);
  } catch {
    defaultEmit(report);
  }
  return report;
}

let installed = false;

/**
 * Keeps the process going through errors that nobody caught. Call it first without a sink, and
 * again with one as soon as there is a log.
 */
export function installMainProcessErrorHandlers(newSink?: MainProcessErrorSink): void {
  sink = newSink ?? sink;
  if (installed) return;
  installed = true;
  for (const kind of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(kind, (error: unknown) => void reportMainProcessError(kind, error));
  }
}
