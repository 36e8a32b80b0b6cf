import type * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { HostMethods } from '#shared/host';
import type { Result } from '#shared/rpc';

/**
 * Methods that only read and write the store. They answer at once, and requests that arrive
 * together share one transaction; a handler that throws takes back only what it wrote itself.
 */
export type StoreHandlers<Names extends keyof HostMethods> = {
  [Name in Names]: (params: unknown) => Result<HostMethods, Name>;
};

/** Methods that may take their time or touch more than the store. They run outside transactions. */
export type TaskHandlers<Names extends keyof HostMethods> = {
  [Name in Names]: (
    params: unknown,
  ) => Result<HostMethods, Name> | Promise<Result<HostMethods, Name>>;
};

export type AnyHandlers = Record<string, (params: unknown) => unknown>;

export function invalidParams(field: string, problem: string): CodedError {
  const error = new CodedError('INVALID_PARAMS', field ? `${field}: ${problem}` : problem, {
    field,
  });
  error.code = -32602;
  return error;
}

/** A handler whose parameters are checked first; a wrong one is named in "INVALID_PARAMS". */
export function accept<Schema extends z.ZodType, Answer>(
  schema: Schema,
  run: (params: z.output<Schema>) => Answer,
): (params: unknown) => Answer {
  return (params) => {
    const parsed = schema.safeParse(params ?? {});
    if (parsed.success) return run(parsed.data);
    const [issue] = parsed.error.issues;
    throw invalidParams(issue?.path.join('.') ?? '', issue?.message ?? 'not understood');
  };
}
