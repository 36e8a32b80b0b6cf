import type { Contributions } from '#main/contributions';
import { CodedError } from '#shared/errors';
import { hostApiNames } from '#shared/plugins';
import type { Handler, Handlers } from './handler.ts';
import { createRegistrationHandlers } from './registrations.ts';

/** What the families of the API work with. */
export interface HostApiOptions {
  contributions: Contributions;
}

/** Stands for a call that nobody answers yet. A family that is built takes its place. */
const notBuilt = Object.fromEntries(
  hostApiNames.map((name): [string, Handler] => [
    name,
    () => {
      throw new CodedError('UNSUPPORTED', `host api not available: ${name}`);
    },
  ]),
) as Handlers;

/** Everything that plugins can ask of the application: a file for each family. */
export function createHostApi(options: HostApiOptions): Handlers {
  return {
    ...notBuilt,
    ...createRegistrationHandlers(options),
  };
}
