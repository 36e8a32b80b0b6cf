/*
 * Accepts trace uploads by POST and appends each to one file. A request needs a bearer token of
 * any value and a `resourceSpans` list before anything is written.
 */
import { appendFile } from 'node:fs/promises';
import { type Route, readJson, ServiceError, sendJson } from './http.ts';

/** Takes the application's execution traces, and keeps them in a file: one upload a line. */
export function traceRoutes(file: string): Route[] {
  return [
    {
      method: 'POST',
      path: /^\/api\/public\/otel\/v1\/traces$/,
      async handle({ request, response }) {
        if (!/^Bearer \S+$/.test(request.headers.authorization ?? '')) {
          throw new ServiceError(401, 'The public key is missing.');
        }
        const body = await readJson(request);
        if (!Array.isArray(body.resourceSpans)) {
          throw new ServiceError(400, "'resourceSpans' must be a list.");
        }
        // `JSON.stringify` escapes line breaks inside strings, so an upload stays on one line. The
        // mode counts only when the file is created.
        await appendFile(file, `${JSON.stringify(body)}\n`, { mode: 0o600 });
        sendJson(response, 200, { partialSuccess: {} });
      },
    },
  ];
}
