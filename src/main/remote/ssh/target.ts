import { CodedError } from '#shared/errors';

/** The machine to reach, and as whom. What is absent is up to the user's own SSH settings. */
export interface SshTarget {
  host: string;
  port?: number;
  user?: string;
  /** A private key of the user. */
  identityFile?: string;
  /** Lives in memory only. */
  password?: string;
}

const MAX_PASSWORD_LENGTH = 4096;

export const invalid = (message: string, field: string) =>
  new CodedError('INVALID_ARGUMENT', message, { field });

export function assertSshPassword(value: unknown, field = 'password'): string {
  const refuse = (why: string) => invalid(`${field} must ${why}`, field);
  if (typeof value !== 'string') throw refuse('be a string');
  if (value === '') throw refuse('not be empty');
  if (value.length > MAX_PASSWORD_LENGTH) {
    throw refuse(`be at most ${MAX_PASSWORD_LENGTH} characters`);
  }
  if (/[\r\n]/.test(value)) throw refuse('not contain a line break');
  return value;
}

/** Trims the value. One that ssh could take for an option is refused. */
export function assertSshArgument(value: string, field: string): string {
  const argument = value.trim();
  if (argument === '') throw invalid(`${field} must not be empty`, field);
  if (argument.startsWith('-')) throw invalid(`${field} must not start with '-'`, field);
  return argument;
}

const options = (...settings: string[]) => settings.flatMap((setting) => ['-o', setting]);

/** The arguments with which every run of ssh for this target begins, up to its destination. */
export function sshCommonArgs({ host, port, user, identityFile, password }: SshTarget): string[] {
  const hasPassword = password !== undefined;
  const name = user?.trim();
  return [
    // No terminal stands behind ssh: only a password may be asked for, and a helper answers that.
    ...options(`BatchMode=${hasPassword ? 'no' : 'yes'}`),
    // A machine that was never met is trusted; one whose key has changed is not.
    ...options('StrictHostKeyChecking=accept-new', 'ConnectTimeout=15'),
    ...options('ExitOnForwardFailure=yes'),
    ...(hasPassword ? options('NumberOfPasswordPrompts=1', 'PubkeyAuthentication=no') : []),
    ...(port === undefined ? [] : ['-p', String(port)]),
    ...(identityFile ? ['-i', identityFile] : []),
    name ? `${name}@${host}` : host,
  ];
}
