import { mkdirSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '#main/log';
import { replaceFile } from '#node/files';
import type { Application, CrashReporter } from '#platform';
import { APP_NAME } from '#shared/app';
import { messageOf } from '#shared/errors';
import { record } from '#shared/values';
import { type CrashedProcess, processTypeOfDump } from './minidump.ts';

const CRASH_DUMPS_DIR_NAME = 'crash-dumps';
const CRASH_DUMP_MARKER_FILE = 'crash-dumps.json';
const MAX_DUMP_SCAN_DEPTH = 3;

export interface CrashReporterOptions {
  application: Pick<Application, 'setFolder'>;
  crashReporter: CrashReporter;
  dataDir: string;
  logger: Pick<Logger, 'app'>;
}

/** Has the dumps of crashed processes kept in the data folder. Only before the desktop is ready. */
export function startCrashReporter(options: CrashReporterOptions): void {
  try {
    const folder = join(options.dataDir, CRASH_DUMPS_DIR_NAME);
    mkdirSync(folder, { recursive: true });
    options.application.setFolder('crashDumps', folder);
    options.crashReporter.start({ productName: APP_NAME });
  } catch (error) {
    options.logger.app('diagnostics', 'warn', 'crash reporter failed to start', {
      event: 'crashReporterStartFailed',
      data: messageOf(error),
    });
  }
}

/** `readdir` and `stat` of what may have gone meanwhile. */
const unlessMissing = <Value>(reading: Promise<Value>) =>
  reading.catch((error) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });

async function collectDumpPaths(folder: string, depth = MAX_DUMP_SCAN_DEPTH): Promise<string[]> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? [];
  const found = await Promise.all(
    entries.map((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory() && depth > 0) return collectDumpPaths(path, depth - 1);
      return entry.isFile() && /\.dmp$/i.test(entry.name) ? [path] : [];
    }),
  );
  return found.flat();
}

/** The dumps in a folder, and those of them that are newer than a time. */
async function describeCrashDumps(directory: string, sinceMtimeMs: number | undefined) {
  const byProcessType: Partial<Record<CrashedProcess, number>> = {};
  let total = 0;
  let count = 0;
  let newestMtimeMs: number | undefined;
  for (const path of await collectDumpPaths(directory)) {
    const time = (await unlessMissing(stat(path)))?.mtimeMs;
    if (time === undefined) continue;
    total += 1;
    newestMtimeMs = Math.max(time, newestMtimeMs ?? time);
    if (sinceMtimeMs !== undefined && time <= sinceMtimeMs) continue;
    count += 1;
    const type = await processTypeOfDump(path);
    byProcessType[type] = (byProcessType[type] ?? 0) + 1;
  }
  return { count, total, byProcessType, directory, newestMtimeMs };
}

/** When the newest dump that was reported had been written; nothing without a sound marker. */
async function readCrashDumpMarker(path: string): Promise<number | undefined> {
  try {
    const marker = record(JSON.parse(await readFile(path, 'utf8')));
    const time = Number(marker?.newestMtimeMs ?? Number.NaN);
    return Number.isFinite(time) ? time : undefined;
  } catch {
    return undefined;
  }
}

export interface CrashReportOptions {
  dataDir: string;
  /** The folder in which the desktop layer keeps the dumps. */
  crashDumpsDirectory: string;
  logger: Pick<Logger, 'app'>;
}

/** Logs the crashes since the last start, each once. Never fails, and deletes nothing. */
export async function reportPreviousCrashDumps(options: CrashReportOptions): Promise<void> {
  const { dataDir, crashDumpsDirectory, logger } = options;
  const marker = join(dataDir, CRASH_DUMP_MARKER_FILE);
  try {
    const reported = await readCrashDumpMarker(marker);
    const dumps = await describeCrashDumps(crashDumpsDirectory, reported);
    if (dumps.count === 0) return;
    const level = dumps.byProcessType.main ? 'error' : 'warn';
    logger.app('diagnostics', level, 'crash dumps found from a previous process crash', {
      event: 'crashDumpsFound',
      data: dumps,
    });
    const { newestMtimeMs } = dumps;
    // Without the marker the same dumps are reported again, which is no harm.
    await replaceFile(marker, JSON.stringify({ newestMtimeMs }), 0o600).catch(() => {});
  } catch (error) {
    logger.app('diagnostics', 'warn', 'crash dump report failed', {
      event: 'crashDumpReportFailed',
      data: messageOf(error),
    });
  }
}
