import { OpenAI } from 'openai';
import { listOf, record, recordsOf } from '#shared/values';

/**
 * The body of a refusal with its words in the member "error". The client reads nothing else, and
 * services put them into "message" or "detail", too, or all of it into a list.
 */
function withError(answer: unknown): object {
  const body = record(Array.isArray(answer) ? answer[0] : answer) ?? {};
  const { detail = body.message } = record(body.message) ?? body;
  if (body.error || !detail) return body;
  const faults = recordsOf(detail).map(({ loc, msg }) => `${listOf(loc).join('.')}: ${msg}`);
  return { error: { ...body, message: faults.join('\n') || detail } };
}

/** The client of "chat completions" and "responses". */
export class OpenAIClient extends OpenAI {
  protected override makeStatusError(
    ...[status, answer, message, headers]: Parameters<OpenAI['makeStatusError']>
  ) {
    return super.makeStatusError(status, withError(answer), message, headers);
  }
}
