/*
 * Checks and converts the details of an ssh connection between the three shapes they have: the
 * user's request, the target that ssh is run with, and the metadata that is stored. A bad request
 * throws an error naming the field, while bad stored data gives undefined. The password goes into
 * the target but never into the metadata, which notes only that one was used.
 */
import type { SshBootstrapRequest, SshHostMetadata } from '#shared/ipc';
import { trimmed } from '#shared/values';
import { slug } from '../host-key.ts';
import { assertSshArgument, assertSshPassword, invalid, type SshTarget } from './target.ts';

/**
 * `least` is 0 where 0 means that the host may choose, and 1 where a real port is needed.
 */
function portOf(value: unknown, least: 0 | 1, field: string): number {
  // `Number('')` is 0, which would pass for a port when `least` is 0, so blank text is made NaN
  // and refused. `'8022'` becomes 8022.
  const port = typeof value === 'string' && value.trim() === '' ? Number.NaN : Number(value);
  if (Number.isInteger(port) && port >= least && port <= 65_535) return port;
  throw invalid(`${field} must be an integer between ${least} and 65535`, field);
}

/** Fails for whatever ssh could misread, before any ssh runs. */
export function validateTarget(request: SshBootstrapRequest): SshTarget {
  // Absent fields are left out of the target altogether. An empty user or identity file counts as
  // absent, but an empty password still goes to its check.
  const { port, user, identityFile, password } = request;
  return {
    host: assertSshArgument(String(request.host ?? ''), 'host'),
    ...(port !== undefined && port !== null && { port: portOf(port, 1, 'port') }),
    ...(user && { user: assertSshArgument(String(user), 'user') }),
    ...(identityFile && {
      identityFile: assertSshArgument(String(identityFile), 'identityFile'),
    }),
    ...(password !== undefined && password !== null && { password: assertSshPassword(password) }),
  };
}

/**
 * An absent port becomes 0, which leaves the choice to the host.
 */
export const resolveRemotePort = ({ remotePort }: Pick<SshBootstrapRequest, 'remotePort'>) =>
  remotePort === undefined || remotePort === null ? 0 : portOf(remotePort, 0, 'remotePort');

export function synthesizeSshHostKey({ host }: Pick<SshTarget, 'host'>, label: string): string {
  // Falls back to `host` when nothing usable is left of the name.
  const machine = slug(host, /[^a-z0-9.-]+/g) || 'host';
  // An empty label is filtered out, so the key does not end in a hyphen: `ssh-box`, not
  // `ssh-box-`.
  return ['ssh', machine, slug(label).slice(0, 24)].filter(Boolean).join('-');
}

/** How the machine was reached. Leaves out the password. */
export const sshMetadataFromTarget = ({
  password,
  ...target
}: SshTarget): Omit<SshHostMetadata, 'remotePort' | 'version'> => ({
  ...target,
  ...(password !== undefined && { auth: 'password' }),
});

/** The way to a machine that was met before. */
export const sshTargetOf = (ssh: SshHostMetadata, password?: string): SshTarget => ({
  host: ssh.host,
  ...(ssh.port !== undefined && { port: ssh.port }),
  ...(ssh.user && { user: ssh.user }),
  ...(ssh.identityFile && { identityFile: ssh.identityFile }),
  ...(password && { password }),
});

/** Reads what was stored; nothing unless all of it is sound. */
export function parseSshMetadata(stored: Record<string, unknown>): SshHostMetadata | undefined {
  const { host, port, user, identityFile, remotePort, auth, version } = stored;
  const isText = (value: unknown) => value === undefined || typeof value === 'string';
  // Stricter than `portOf`, which would turn the text `'22'` into a number.
  const isPort = (value: unknown) => Number.isInteger(value);
  if (typeof host !== 'string' || ![user, identityFile].every(isText)) return undefined;
  // `remotePort` is required, as a stored host has a known port; `port` may be missing, but null
  // is refused.
  if (!isPort(remotePort) || (port !== undefined && !isPort(port))) return undefined;
  try {
    return {
      host: assertSshArgument(host, 'ssh field'),
      ...(port !== undefined && { port: portOf(port, 1, 'port') }),
      ...(user !== undefined && { user: assertSshArgument(String(user), 'ssh field') }),
      ...(identityFile !== undefined && {
        identityFile: assertSshArgument(String(identityFile), 'ssh field'),
      }),
      ...(auth === 'password' && { auth }),
      remotePort: portOf(remotePort, 1, 'remotePort'),
      version: trimmed(version) ?? '',
    };
  } catch {
    // The checks above throw for a bad value, and one such value makes the whole entry unusable.
    return undefined;
  }
}
