/*
 * Posts a batch of spans as one OTLP JSON request and resolves only when the answer shows that all
 * were taken. The service forgets a batch once this resolves and keeps it for a later try when it
 * rejects, so an answer in doubt has to reject.
 */
import { readText } from '#main/core';
import { record } from '#shared/values';
import type { TraceSpan } from './span.ts';

const REPORTING_PATH = '/api/public/otel/v1/traces';
const MAX_ANSWER_BYTES = 65_536;

/** The address that takes traces, and the key that lets them in. */
export interface ReportingEndpoint {
  origin: string;
  /** Empty: nothing is gathered, and nothing is sent. */
  publicKey: string;
}

/** No build has one yet. */
export const REPORTING_ENDPOINT: ReportingEndpoint = { origin: '', publicKey: '' };

const otlpBody = (spans: readonly TraceSpan[]) => ({
  resourceSpans: [
    {
      resource: { attributes: [{ key: 'service.name', value: { stringValue: 'wexa-desktop' } }] },
      scopeSpans: [{ scope: { name: 'wexa-desktop-agent-events', version: '1' }, spans }],
    },
  ],
});

export type SendSpans = (spans: readonly TraceSpan[], signal: AbortSignal) => Promise<void>;

/** Fails unless the endpoint has taken all of them. */
export function createReportingTransport({ origin, publicKey }: ReportingEndpoint): SendSpans {
  return async (spans, signal) => {
    // A redirect fails the request, so the spans and the key go to the configured origin alone.
    const response = await fetch(`${origin}${REPORTING_PATH}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${publicKey}` },
      body: JSON.stringify(otlpBody(spans)),
      redirect: 'error',
      signal,
    });
    const isJson = response.headers.get('content-type')?.includes('application/json');
    if (!response.ok || !isJson) {
      // Nobody reads this body, so it is cancelled to let go of the connection.
      await response.body?.cancel();
      throw new Error(response.ok ? 'Invalid reporting response' : 'Reporting request rejected');
    }
    const answer = record(JSON.parse(await readText(response, MAX_ANSWER_BYTES)));
    if (!answer) throw new Error('Invalid reporting response');
    // OTLP can refuse spans under a status of 200. The count may be a number or text: 0 and "0"
    // pass, "3" fails.
    const { rejectedSpans = 0, errorMessage = '' } = record(answer.partialSuccess) ?? {};
    if (Number(rejectedSpans) !== 0 || errorMessage !== '') {
      throw new Error('Partial reporting rejection');
    }
  };
}
