import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type JsonRecord, record } from '#shared/values';

export const REGISTRY = 'https://registry.npmjs.org/';

const KINDS = ['dependencies', 'optionalDependencies', 'devDependencies', 'peerDependencies'];

/** A version, a range or a tag: nothing that leads to Git, to an address or to a folder. */
const isRegistryVersion = (value: unknown): boolean =>
  typeof value === 'string' && value.trim() !== '' && !/[\\/:]/.test(value);

function checkOverrides(value: unknown, path: string): void {
  if (typeof value === 'string') {
    if (value.startsWith('$') || isRegistryVersion(value)) return;
    throw new Error(`override ${path} uses a non-registry spec (${value})`);
  }
  const overrides = record(value);
  if (!overrides) throw new Error(`override ${path} must be a JSON object or registry version`);
  for (const [name, inner] of Object.entries(overrides)) checkOverrides(inner, `${path}.${name}`);
}

/** Fails for dependencies from anywhere but the public registry. */
export function checkDependencies(manifest: JsonRecord): void {
  for (const kind of KINDS) {
    if (manifest[kind] === undefined) continue;
    const versions = record(manifest[kind]);
    if (!versions) throw new Error(`${kind} must be a JSON object`);
    for (const [name, version] of Object.entries(versions)) {
      if (isRegistryVersion(version)) continue;
      throw new Error(
        `dependency ${name} in ${kind} uses a non-registry spec (${version}); only registry versions are installable`,
      );
    }
  }
  if (manifest.overrides !== undefined) checkOverrides(manifest.overrides, 'overrides');
}

export const hasDependencies = (manifest: JsonRecord): boolean =>
  [manifest.dependencies, manifest.optionalDependencies].some(
    (versions) => Object.keys(record(versions) ?? {}).length > 0,
  );

const isPackagePath = (path: string) =>
  path === '' || (/^node_modules\/[^\\]+$/.test(path) && !path.split('/').some(isNoName));
const isNoName = (name: string) => name === '' || name === '..';

function isSafe(value: unknown): boolean {
  if (Array.isArray(value)) return value.every(isSafe);
  const fields = record(value);
  if (!fields) return true;
  return Object.entries(fields).every(([name, inner]) => {
    if (name === 'packages' && !Object.keys(record(inner) ?? {}).every(isPackagePath)) return false;
    if (name === 'resolved' && inner !== '') return String(inner).startsWith(REGISTRY);
    if (name === 'link') return inner !== true;
    if (typeof inner === 'string' && ['version', 'from'].includes(name)) {
      return inner === '' || isRegistryVersion(inner);
    }
    if (KINDS.includes(name)) {
      const versions = Object.values(record(inner) ?? {});
      if (!versions.every((one) => typeof one !== 'string' || isRegistryVersion(one))) return false;
    }
    return isSafe(inner);
  });
}

/** Removes lockfiles that lead anywhere but to the public registry; false when there were some. */
export async function cleanLockfiles(folder: string): Promise<boolean> {
  let isClean = true;
  for (const name of ['package-lock.json', 'npm-shrinkwrap.json']) {
    const path = join(folder, name);
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text === undefined) continue;
    try {
      if (isSafe(JSON.parse(text))) continue;
    } catch {
      // Nor can npm do anything with it.
    }
    await rm(path);
    isClean = false;
  }
  return isClean;
}
