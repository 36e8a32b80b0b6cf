import { CodedError } from '#shared/errors';
import { hostApiNames } from '#shared/plugins';
import type { Handler, Handlers } from './handler.ts';

/** Stands for a call that nobody answers yet. */
const notBuilt = Object.fromEntries(
  hostApiNames.map((name): [string, Handler] => [
    name,
    () => {
      throw new CodedError('UNSUPPORTED', `host api not available: ${name}`);
    },
  ]),
) as Handlers;

/** Everything that plugins can ask of the application, put together from its families. */
export const createHostApi = (families: Partial<Handlers>): Handlers => ({
  ...notBuilt,
  ...families,
});
