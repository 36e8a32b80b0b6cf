import { z } from 'zod';
import { APP_VERSION, PROTOCOL_VERSION } from '#shared/app';
import { CodedError } from '#shared/errors';
import { accept, type StoreHandlers } from '../server/handlers.ts';

export function createAppHandlers(): StoreHandlers<
  'app.handshake' | 'app.health' | 'app.getVersion'
> {
  return {
    'app.handshake': accept(z.object({ protocolVersion: z.number() }), ({ protocolVersion }) => {
      if (protocolVersion !== PROTOCOL_VERSION) {
        throw new CodedError(
          'PROTOCOL_MISMATCH',
          `protocol version ${protocolVersion} was asked for, this is ${PROTOCOL_VERSION}`,
        );
      }
      return { ok: true, protocolVersion: PROTOCOL_VERSION };
    }),
    'app.health': () => ({ ok: true }),
    'app.getVersion': () => ({ version: APP_VERSION, protocolVersion: PROTOCOL_VERSION }),
  };
}
