import { createRequire } from 'node:module';
import { pathToFileURL } from 'node:url';
import { types } from 'node:util';
import { record } from '#shared/values';

/** Modules that can only be loaded by waiting for them. */
const NEEDS_IMPORT = new Set(['ERR_REQUIRE_ESM', 'ERR_REQUIRE_ASYNC_MODULE']);

/** Loads the exports of a module, in whichever way it was written. */
export async function loadPluginModule(path: string): Promise<Record<string, unknown>> {
  let exported: unknown;
  try {
    exported = createRequire(path)(path);
  } catch (error) {
    if (!NEEDS_IMPORT.has(String(record(error)?.code))) throw error;
    exported = await import(pathToFileURL(path).href);
  }
  const fields = record(exported) ?? {};
  // An ES module may export its hooks one by one, or as one object.
  return (types.isModuleNamespaceObject(exported) && record(fields.default)) || fields;
}
