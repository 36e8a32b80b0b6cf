import { ErrorCodes } from '#shared/errors';
import { ModelFailure } from '#shared/model-requests';

/** Replies come in small events. The largest holds all of one reply, which is far less than this. */
const MAX_EVENT_BYTES = 8 * 1024 * 1024;
/** Far more than the longest reply takes with all that is wrapped around its words. */
const MAX_REPLY_BYTES = 256 * 1024 * 1024;

const LINE_BREAK = 10;

export interface EventLimit {
  /** Fails an answer that does not come to an end, or in which an event does not. */
  fetch: typeof fetch;
  /** An event was whole. */
  reset(): void;
}

/** `heard` is told of everything that comes, also of what is no event. */
export function limitEvents(request: typeof fetch, heard: () => void): EventLimit {
  let size = 0;
  let total = 0;
  const counter = () => {
    /** A line that goes on. The client would look through all of it again with every piece. */
    let line: Uint8Array[] = [];
    return new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        heard();
        size += chunk.byteLength;
        total += chunk.byteLength;
        if (size > MAX_EVENT_BYTES || total > MAX_REPLY_BYTES) {
          const message = 'The service sent more than a reply can be';
          const failure = new ModelFailure(ErrorCodes.STREAM_FAILED, message, { retriable: true });
          controller.error(failure);
        } else if (!chunk.includes(LINE_BREAK)) {
          line.push(chunk);
        } else {
          controller.enqueue(line.length > 0 ? Buffer.concat([...line, chunk]) : chunk);
          line = [];
        }
      },
      flush(controller) {
        for (const chunk of line) controller.enqueue(chunk);
      },
    });
  };
  return {
    async fetch(input, init) {
      const response = await request(input, init);
      if (!response.body) return response;
      const { status, statusText, headers } = response;
      return new Response(response.body.pipeThrough(counter()), { status, statusText, headers });
    },
    reset() {
      size = 0;
    },
  };
}
