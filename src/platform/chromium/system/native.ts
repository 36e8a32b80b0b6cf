import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);

/**
 * A package with compiled parts, loaded when it is first needed. Nothing where it was not installed
 * or does not run: then the system lacks what it is for.
 */
export function loadNative<Module>(name: string): Module | undefined {
  try {
    return require(name) as Module;
  } catch {
    return undefined;
  }
}
