import { ErrorCodes } from '#shared/errors';
import { record } from '#shared/values';

/** Whether a request failed only because its part of the application is still to be built. */
export function isStillToCome(error: unknown): boolean {
  return record(error)?.code === ErrorCodes.UNSUPPORTED;
}

/** Answers `nothing` for areas that are still to be built. Other failures stay failures. */
export async function orNothing<Answer>(
  request: Promise<Answer>,
  nothing: Answer,
): Promise<Answer> {
  try {
    return await request;
  } catch (error) {
    if (isStillToCome(error)) return nothing;
    throw error;
  }
}
