import { messageOf } from '#shared/errors';

const told = new Set<string>();

/**
 * Reads JSON of one row among others that can do without it: a damaged one, which the log names
 * once, counts as absent. `name` tells it from the others.
 */
export function readStoredJson(name: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    if (!told.has(name)) console.error(`warning: ${name} is unreadable: ${messageOf(error)}`);
    told.add(name);
    return undefined;
  }
}
