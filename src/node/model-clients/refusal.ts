import { listOf, record, recordsOf, stringOf } from '#shared/values';

/**
 * The body of a refusal with its words in the member "error". The clients look for them nowhere else,
 * and services put them into "message" or "detail", too, or all of it into a list.
 */
export function withError(answer: object): object {
  const body = record(Array.isArray(answer) ? answer[0] : answer);
  if (!body) return answer;
  const { detail = body.message } = record(body.message) ?? body;
  if (body.error || !detail) return body;
  const faults = recordsOf(detail).map(({ loc, msg }) => {
    const place = listOf(loc).map((part) => stringOf(part));
    return `${place.join('.')}: ${stringOf(msg)}`;
  });
  return { error: { ...body, message: faults.join('\n') || detail } };
}
