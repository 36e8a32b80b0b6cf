import { record, recordsOf, trimmed } from '#shared/values';

const fieldsOf = (result: string) => {
  try {
    return record(JSON.parse(result)) ?? {};
  } catch {
    return {};
  }
};

/** The picture that was made last, in the words of a conversation. */
export function lastPicture(texts: readonly string[]): string | undefined {
  const paths = texts.flatMap((text) =>
    recordsOf(fieldsOf(text).results).flatMap(({ path }) => trimmed(path) ?? []),
  );
  return paths.at(-1);
}

/** The model's text below the pictures that a call has made. */
export function describePictures(result: string): string {
  const results = recordsOf(fieldsOf(result).results);
  if (results.length === 0) return `No picture, then: ${result}`;
  const made = results.filter(({ status }) => status === 'succeeded').length;
  if (made === results.length) return made === 1 ? 'Here it is.' : `Here are all ${made} pictures.`;
  const codes = new Set(results.flatMap(({ errorCode }) => trimmed(errorCode) ?? []));
  return `${made} of ${results.length} pictures were made. The others failed: ${[...codes].join(', ')}.`;
}

/** The model's text about a film, and the way to fetch it when the call was cut short. */
export function describeFilm(result: string): string {
  const { result: made, recovery, message } = fieldsOf(result);
  if (record(made)?.status === 'completed' && !message) return 'Here is your film.';
  const receipt = trimmed(record(recovery)?.receipt);
  const rest = receipt ? ` The order stands in \`${receipt}\`; I won't send it again.` : '';
  return `There is no film yet: ${message ?? result}${rest}`;
}
