import { CodedError, messageOf } from '#shared/errors';
import { record } from '#shared/values';
import { GlibcUnsupportedError, glibcMissingSymbol, isGlibcUnsupportedError } from './glibc.ts';

export const DB_SCHEMA_TOO_NEW_STATUS = 'DB_SCHEMA_TOO_NEW';

const SCHEMA_TOO_NEW_RE = /database schema version (\d+) is newer than supported (\d+)/;

/** The version of the stored data, and the newest one that this build can read. */
export interface SchemaVersions {
  found: number;
  supported: number;
}

/** A newer build has written the stored data. No restart cures that. */
class DbSchemaTooNewError extends Error implements SchemaVersions {
  override readonly name = 'DbSchemaTooNewError';
  readonly code = DB_SCHEMA_TOO_NEW_STATUS;
  readonly errorCode = 'HOST_UNAVAILABLE';
  readonly found: number;
  readonly supported: number;

  constructor({ found, supported }: SchemaVersions) {
    super(
      `Local data uses database schema ${found}, but this build supports ${supported}. ` +
        'Install the newer Wexa-Desktop that last opened this data.',
    );
    this.found = found;
    this.supported = supported;
  }
}

function parseSchemaTooNew(text: string): SchemaVersions | null {
  const [, found, supported] = SCHEMA_TOO_NEW_RE.exec(text) ?? [];
  return found && supported ? { found: Number(found), supported: Number(supported) } : null;
}

/** The versions when an error means that the stored data is too new. */
export function schemaTooNewOf(error: unknown): SchemaVersions | null {
  const { code, found, supported } = record(error) ?? {};
  return code === DB_SCHEMA_TOO_NEW_STATUS &&
    typeof found === 'number' &&
    typeof supported === 'number'
    ? { found, supported }
    : parseSchemaTooNew(messageOf(error));
}

export const STORE_DAMAGED_STATUS = 'STORE_DAMAGED';

const STORE_DAMAGED_RE = /the store "(.+)" is damaged: (.+)/;

/** The file that cannot be read as it is, and what is wrong with it. */
export interface StoreDamage {
  file: string;
  reason: string;
}

/** Finds the damaged store that an error or host-core's last words name. A renewal may cure it. */
export function storeDamageOf(error: unknown): StoreDamage | null {
  const [, file, reason] = STORE_DAMAGED_RE.exec(messageOf(error)) ?? [];
  return file && reason ? { file, reason } : null;
}

/** Recognises a failure that no restart cures by what host-core wrote, or by the error's message. */
export function diagnoseHostFailure({
  lastStderr,
  message,
}: {
  lastStderr: string;
  message: string;
}): DbSchemaTooNewError | GlibcUnsupportedError | CodedError | null {
  const text = `${lastStderr}\n${message}`;
  const schema = parseSchemaTooNew(text);
  if (schema) return new DbSchemaTooNewError(schema);
  const [damage] = STORE_DAMAGED_RE.exec(text) ?? [];
  if (damage) return new CodedError('HOST_UNAVAILABLE', damage);
  return glibcMissingSymbol(text) ? new GlibcUnsupportedError() : null;
}

/** Whether starting host-core again would only fail again. */
export function isUnrecoverableHostFailure(error: unknown): boolean {
  return (
    schemaTooNewOf(error) !== null ||
    storeDamageOf(error) !== null ||
    isGlibcUnsupportedError(error)
  );
}
