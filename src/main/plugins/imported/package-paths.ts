import { lstat } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';
import { CodedError } from '#shared/errors';

export const refuse = (message: string) => new CodedError('INVALID_ARGUMENT', message);

const IMPORT_SENSITIVE_DIRECTORY_NAMES = ['.git', '.ssh', '.aws', '.gnupg', '.kube', '.docker'];
const IMPORT_SENSITIVE_FILE_NAMES =
  /^(?:\.npmrc|\.netrc|\.pypirc|\.git-credentials|\.env.*|id_rsa.*|.*\.(?:pem|p12|pfx|keystore))$/;

/** Whether a path within a package may lead to keys of the user, or of whoever wrote the package. */
export function isSensitiveImportedPath(path: string): boolean {
  const names = path.toLowerCase().split(/[\\/]/);
  return (
    names.some((name) => IMPORT_SENSITIVE_DIRECTORY_NAMES.includes(name)) ||
    IMPORT_SENSITIVE_FILE_NAMES.test(names.at(-1) ?? '')
  );
}

/** Fails for what lies outside of the package, among its dependencies, or behind a link. */
export async function assertImportedPackagePath(folder: string, path: string): Promise<void> {
  const way = relative(folder, path);
  const names = way.split(sep).filter(Boolean);
  if (isAbsolute(way) || names.includes('..') || names.includes('node_modules')) {
    throw refuse(
      'imported contribution must stay inside the selected package, outside node_modules',
    );
  }
  let reached = folder;
  for (const name of names) {
    reached = join(reached, name);
    if ((await lstat(reached)).isSymbolicLink()) {
      throw refuse('imported contributions cannot contain a symbolic link');
    }
  }
}
