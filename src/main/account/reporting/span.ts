import { randomBytes } from 'node:crypto';
import type { AgentEventEnvelope } from '#shared/chat';
import { record } from '#shared/values';
import { captureEvent } from './redaction.ts';
import type { ReportingIdentity } from './reporting.ts';

/** One span of a trace, as OTLP writes it in JSON. */
export interface TraceSpan {
  traceId: string;
  /** Absent for the span that stands for the whole turn. */
  parentSpanId?: string;
  spanId: string;
  name: string;
  kind: 1;
  startTimeUnixNano: string;
  endTimeUnixNano: string;
  attributes: { key: string; value: { stringValue: string } }[];
}

export const spanId = () => randomBytes(8).toString('hex');

/** The usual names of trace attributes; "observation" is about the span itself. */
export const TRACE = 'langfuse.trace.';
export const OBSERVATION = 'langfuse.observation.';
export const META = `${OBSERVATION}metadata.`;

export const nanos = (ms: number) => String(BigInt(Math.max(0, Math.trunc(ms))) * 1_000_000n);
export const msOf = (time: string) => Number(BigInt(time) / 1_000_000n);

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

export const values = ({ attributes }: TraceSpan): Record<string, string | undefined> =>
  Object.fromEntries(attributes.map(({ key, value }) => [key, value.stringValue]));

/** Those that are there keep their place; an absent value takes one away. */
export function patch(span: TraceSpan, changes: Record<string, unknown>): void {
  span.attributes = Object.entries({ ...values(span), ...changes }).flatMap(([key, value]) =>
    value === undefined ? [] : [{ key, value: { stringValue: textOf(value) } }],
  );
}

/** The place of a span in its trace. */
export interface SpanPlace {
  traceId: string;
  parentSpanId?: string;
  identity: ReportingIdentity;
}

/** A span of one moment, which holds what an event says. */
export function eventSpan(envelope: AgentEventEnvelope, place: SpanPlace): TraceSpan {
  const { traceId, parentSpanId, identity } = place;
  const { event, reason } = captureEvent(envelope.event);
  const { message, args, result, precedingAssistant: _, ...rest } = event;
  const { id, role } = record(message) ?? {};
  const time = nanos(envelope.ts);
  const span: TraceSpan = {
    traceId,
    ...(parentSpanId && { parentSpanId }),
    spanId: spanId(),
    name: envelope.event.type,
    kind: 1,
    startTimeUnixNano: time,
    endTimeUnixNano: time,
    attributes: [],
  };
  const isInput = role === 'user';
  patch(span, {
    [`${TRACE}name`]: 'Wexa-Desktop agent execution',
    'user.id': String(identity.id),
    'session.id': envelope.sessionId,
    [`${TRACE}metadata.username`]: identity.username,
    [`${META}username`]: identity.username,
    [`${OBSERVATION}type`]: 'event',
    [`${OBSERVATION}input`]: args ?? (isInput ? message : undefined),
    [`${OBSERVATION}output`]: result ?? (isInput ? undefined : message),
    [`${META}resultTruncated`]: reason ? true : undefined,
    [`${META}captureReason`]: reason,
    [`${META}event`]: rest,
    [`${META}messageId`]: id,
    [`${META}turnId`]: envelope.turnId,
    [`${META}parentToolCallId`]: envelope.parentToolCallId,
    [`${META}agentName`]: envelope.agentName,
  });
  return span;
}
