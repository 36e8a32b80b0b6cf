import { messageOf } from '#shared/errors';
import { record } from '#shared/values';

export interface GlibcVersion {
  major: number;
  minor: number;
}

export const GLIBC_UNSUPPORTED_STATUS = 'GLIBC_UNSUPPORTED';

/** The oldest C library that host-core runs with, and the systems that brought it. */
const MIN_LINUX_GLIBC: GlibcVersion = { major: 2, minor: 35 };
const LINUX_GLIBC_DISTROS = 'Ubuntu 22.04, Debian 12, Fedora 36+';

const formatGlibcVersion = ({ major, minor }: GlibcVersion) => `${major}.${minor}`;

/** The system's C library is too old for host-core. No restart cures that. */
export class GlibcUnsupportedError extends Error {
  override readonly name = 'GlibcUnsupportedError';
  readonly code = GLIBC_UNSUPPORTED_STATUS;
  readonly errorCode = 'HOST_UNAVAILABLE';

  constructor(found?: GlibcVersion) {
    const needed = `glibc ${formatGlibcVersion(MIN_LINUX_GLIBC)} or newer (${LINUX_GLIBC_DISTROS})`;
    const has = found ? `; this system has ${formatGlibcVersion(found)}` : '';
    super(`Linux builds need ${needed}${has}.`);
  }
}

/** The first version in a text such as "2.35". */
function parseGlibcVersion(text: unknown): GlibcVersion | null {
  const [, major, minor] = /\b(\d+)\.(\d+)\b/.exec(typeof text === 'string' ? text : '') ?? [];
  return major && minor ? { major: Number(major), minor: Number(minor) } : null;
}

function glibcAtLeast(version: GlibcVersion, minimum: GlibcVersion): boolean {
  return version.major === minimum.major
    ? version.minor >= minimum.minor
    : version.major > minimum.major;
}

/** The C library that this process runs with; null when it cannot be told. */
function readRuntimeGlibcVersion(report?: unknown): GlibcVersion | null {
  try {
    const header = record(record(report ?? process.report.getReport())?.header);
    return parseGlibcVersion(header?.glibcVersionRuntime);
  } catch {
    return null;
  }
}

/** A system whose version cannot be read passes: host-core itself then says what it misses. */
export function assertLinuxGlibcSupported(report?: unknown, platform = process.platform): void {
  if (platform !== 'linux') return;
  const version = readRuntimeGlibcVersion(report);
  if (version && !glibcAtLeast(version, MIN_LINUX_GLIBC)) throw new GlibcUnsupportedError(version);
}

/** Whether a program loader complains about a C library without the functions it needs. */
export function glibcMissingSymbol(text: string): boolean {
  return /GLIBC_\d+\.\d+/.test(text);
}

export function isGlibcUnsupportedError(error: unknown): boolean {
  return record(error)?.code === GLIBC_UNSUPPORTED_STATUS || glibcMissingSymbol(messageOf(error));
}
