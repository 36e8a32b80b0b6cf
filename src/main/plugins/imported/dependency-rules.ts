import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type JsonRecord, record, stringOf, textOf } from '#shared/values';

export const PUBLIC_NPM_REGISTRY = 'https://registry.npmjs.org/';

export const NPM_LOCKFILE_NAMES = ['package-lock.json', 'npm-shrinkwrap.json'];

const LOCKFILE_DEPENDENCY_FIELDS = [
  'dependencies',
  'optionalDependencies',
  'devDependencies',
  'peerDependencies',
];

/** A version, a range or a tag: nothing that leads to Git, to an address or to a folder. */
const isRegistryDependencySpec = (value: unknown): boolean =>
  typeof value === 'string' && value.trim() !== '' && !/[\\/:]/.test(value);

const notInstallable = (what: string, version: unknown) =>
  new Error(
    `${what} uses a non-registry spec (${stringOf(version)}); only registry versions are installable`,
  );

function checkOverrides(value: unknown, path: string): void {
  if (typeof value === 'string') {
    if (value.startsWith('$') || isRegistryDependencySpec(value)) return;
    throw notInstallable(`override ${path}`, value);
  }
  const overrides = record(value);
  if (!overrides) throw new Error(`override ${path} must be a JSON object or registry version`);
  for (const [name, inner] of Object.entries(overrides)) checkOverrides(inner, `${path}.${name}`);
}

/** Fails for dependencies from anywhere but the public registry. */
export function checkDependencies(manifest: JsonRecord): void {
  for (const kind of LOCKFILE_DEPENDENCY_FIELDS) {
    if (manifest[kind] === undefined) continue;
    const versions = record(manifest[kind]);
    if (!versions) throw new Error(`${kind} must be a JSON object`);
    for (const [name, version] of Object.entries(versions)) {
      if (isRegistryDependencySpec(version)) continue;
      throw notInstallable(`dependency ${name} in ${kind}`, version);
    }
  }
  if (manifest.overrides !== undefined) checkOverrides(manifest.overrides, 'overrides');
}

export const hasDependencies = (manifest: JsonRecord): boolean =>
  [manifest.dependencies, manifest.optionalDependencies].some(
    (versions) => Object.keys(record(versions) ?? {}).length > 0,
  );

/** Whether a lockfile has a package elsewhere than in the folder for packages. */
const unsafeLockfilePackagePath = (path: string) =>
  path !== '' &&
  (!path.startsWith('node_modules/') ||
    path.includes('\\') ||
    path.split('/').some((name) => name === '' || name === '..'));

/** Whether a lockfile, or a part of one, leads anywhere but to the public registry. */
function lockfileHasUnsafeSource(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(lockfileHasUnsafeSource);
  return Object.entries(record(value) ?? {}).some(([name, inner]) => {
    if (name === 'resolved') return inner !== '' && !textOf(inner).startsWith(PUBLIC_NPM_REGISTRY);
    if (name === 'link') return inner === true;
    if (typeof inner === 'string' && ['version', 'from'].includes(name)) {
      return inner !== '' && !isRegistryDependencySpec(inner);
    }
    const entries = Object.entries(record(inner) ?? {});
    const isUnsafe =
      name === 'packages'
        ? entries.some(([path]) => unsafeLockfilePackagePath(path))
        : LOCKFILE_DEPENDENCY_FIELDS.includes(name) &&
          entries.some(([, one]) => typeof one === 'string' && !isRegistryDependencySpec(one));
    return isUnsafe || lockfileHasUnsafeSource(inner);
  });
}

function isUsable(lockfile: string): boolean {
  try {
    return !lockfileHasUnsafeSource(JSON.parse(lockfile));
  } catch {
    // Nor can npm do anything with it.
    return false;
  }
}

/** Removes lockfiles that lead anywhere but to the public registry, and answers the others. */
export async function sanitizeDependencyLockfiles(
  folder: string,
): Promise<{ snapshots: Map<string, string>; removedUnsafe: boolean }> {
  const snapshots = new Map<string, string>();
  let removedUnsafe = false;
  for (const name of NPM_LOCKFILE_NAMES) {
    const path = join(folder, name);
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text === undefined) continue;
    if (isUsable(text)) snapshots.set(name, text);
    else {
      await rm(path);
      removedUnsafe = true;
    }
  }
  return { snapshots, removedUnsafe };
}
