import type { JsonRecord } from '#shared/values';

/** The arguments that a tool takes, and those that came with a call. */
export interface GivenArguments {
  tool: string;
  known: readonly string[];
  given: JsonRecord;
}

/** Many models say with each call what it is for, whether a tool asks for that or not. */
const HARMLESS = 'description';

const list = (names: readonly string[]) => names.map((name) => `\`${name}\``).join(', ');

const strangers = ({ known, given }: GivenArguments) =>
  Object.keys(given).filter((name) => !known.includes(name) && name !== HARMLESS);

/**
 * For the model, above the result: it may have mixed up this tool with another, and would take the
 * answer for one to what it has asked. Nothing when every argument was heeded.
 */
export function ignoredArguments(call: GivenArguments): string | undefined {
  const ignored = strangers(call);
  if (ignored.length === 0) return undefined;
  const takes = call.known.length > 0 ? list(call.known) : 'no arguments';
  return `(Ignored: ${list(ignored)}. ${call.tool} takes ${takes}.)`;
}

/** For the model: why a call with these arguments can't be made. */
export function refusedArguments(
  call: GivenArguments,
  issues: readonly { path: readonly PropertyKey[]; message: string }[],
): string {
  const isMissing = ([name, ...rest]: readonly PropertyKey[]) =>
    typeof name === 'string' && rest.length === 0 && call.given[name] === undefined;
  const missing = issues.filter(({ path }) => isMissing(path)).map(({ path }) => String(path[0]));
  const wrong = issues.filter(({ path }) => !isMissing(path));
  const unknown = strangers(call);
  return [
    missing.length > 0 && `${call.tool} needs ${list(missing)}.`,
    ...wrong.map(({ path, message }) => `${call.tool}: \`${path.join('.')}\`: ${message}.`),
    unknown.length > 0 && `It does not know ${list(unknown)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}
