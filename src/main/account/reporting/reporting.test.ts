import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { createMainEvents } from '#main/core';
import type { AgentEvent, AgentEventEnvelope, TranscriptMessage } from '#shared/chat';
import { captureEvent, redact, resultPreview } from './redaction.ts';
import { createReportingService } from './reporting.ts';
import { type TraceSpan, values } from './span.ts';
import { TurnObservations } from './turn-observations.ts';

const ANN = { id: 7, username: 'ann', epoch: 1 };

const message = (role: string, text: string, more: object = {}) =>
  ({
    id: `${role}-${text}`,
    role,
    content: [{ type: 'text', text }],
    ...more,
  }) as never as TranscriptMessage;

function observe(events: readonly (AgentEvent | [Partial<AgentEventEnvelope>, AgentEvent])[]) {
  let retained = 0;
  const reserve = (delta: number) => {
    retained += delta;
  };
  const turn = new TurnObservations({ traceId: 't', start: 5000, reserve });
  const spans = events.flatMap((one, index) => {
    const [envelope, event] = Array.isArray(one) ? one : [{}, one];
    return turn.observe({ sessionId: 's', ts: 1000 + index, event, ...envelope }, ANN);
  });
  turn.dispose();
  expect(retained).toBe(0);
  return spans;
}

const end = { type: 'agent_end' } as const;
const start = (id: string) =>
  ({ type: 'tool_start', toolCallId: id, toolName: `Tool ${id}`, args: { id } }) as const;
const result = (id: string) =>
  ({ type: 'tool_end', toolCallId: id, result: 'done', isError: false }) as const;

/** "child < parent", with the level of what went wrong. */
function treeOf(spans: readonly TraceSpan[]): string[] {
  const names = new Map(spans.map(({ spanId, name }) => [spanId, name]));
  return spans.map((span) => {
    const level = values(span)['langfuse.observation.level'];
    const note = level && level !== 'DEFAULT' ? ` ${level}` : '';
    return `${span.name} < ${names.get(span.parentSpanId ?? '') ?? '-'}${note}`;
  });
}

it('makes a turn into a tree, with what was asked and answered at its top', () => {
  const spans = observe([
    { type: 'message_end', message: message('user', 'hello') },
    { type: 'turn_start' },
    { type: 'message_start', message: message('assistant', 'hi') },
    { type: 'message_end', message: message('assistant', 'hi') },
    start('a'),
    [{ parentToolCallId: 'a', agentName: 'helper' }, { type: 'turn_start' }],
    [{ parentToolCallId: 'a', agentName: 'helper' }, end],
    start('a'),
    result('a'),
    result('a'),
    { type: 'turn_end' },
    end,
  ]);
  expect(treeOf(spans)).toEqual([
    'User input < Wexa-Desktop agent execution',
    'Assistant message < Execution step 1',
    'Execution step 2 < Tool a WARNING',
    'Tool a < Execution step 1',
    'Execution step 1 < Wexa-Desktop agent execution',
    'Wexa-Desktop agent execution < -',
  ]);
  const root = spans.at(-1);
  expect(root?.startTimeUnixNano).toBe('1000000000');
  expect(root && values(root)).toMatchObject({
    'langfuse.trace.input': expect.stringContaining('hello'),
    'langfuse.trace.output': expect.stringContaining('hi'),
    'langfuse.observation.metadata.outcome': 'ended',
    'session.id': 's',
  });
});

it('closes what a turn leaves open, and says how it ended', () => {
  const error = { code: 'TURN_ABORTED', message: 'stopped', retriable: false };
  const spans = observe([{ type: 'turn_start' }, start('b'), { type: 'error', error }]);
  expect(treeOf(spans)).toEqual([
    'error < Execution step 1 ERROR',
    'Tool b < Execution step 1 WARNING',
    'Execution step 1 < Wexa-Desktop agent execution WARNING',
    'Wexa-Desktop agent execution < -',
  ]);
  expect(values(spans[3] as TraceSpan)['langfuse.observation.metadata.outcome']).toBe('aborted');
});

const SECRETS = [
  '{"password": "hunter22"}',
  'PASSWORD="hunter22"',
  'export GITHUB_TOKEN=hunter22',
  'AWS_SECRET_ACCESS_KEY=hunter22',
  'Authorization: Bearer hunter22hunter22',
  'Cookie: session=hunter22; other=hunter22',
  'curl --password hunter22 https://example.com',
  'postgres://ann:hunter22@db.example.com/x',
  '-----BEGIN RSA PRIVATE KEY-----\nhunter22\n-----END RSA PRIVATE KEY-----',
  'sk-hunter22hunter22',
  'data:image/png;base64,hunter22',
];

it.each(SECRETS)('lets no secret into a report: %s', (text) => {
  const event = { ...result('a'), result: { content: [{ type: 'text', text }], stdout: text } };
  expect(JSON.stringify(captureEvent(event))).not.toContain('hunter22');
  const tooLong = { ...event, result: { text, more: 'x'.repeat(90_000) } };
  const captured = captureEvent(tooLong);
  expect(captured.reason).toBe('Reporting text limit');
  expect(JSON.stringify(captured)).not.toContain('hunter22');
});

it('masks members by their name, and never looks into them', () => {
  const value = { Data: 'x', apiKey: { deep: 1 }, accessToken: 'x', inputTokens: 5, cookie: ['x'] };
  for (const copy of [redact(value), resultPreview(value)]) {
    expect(JSON.stringify(copy)).not.toContain('"x"');
    expect(copy).toMatchObject({ inputTokens: 5 });
  }
  expect(() => redact(Array(10_001).fill(1))).toThrow('Reporting array limit');
});

async function setUp(answer: () => { status?: number; body: string; type?: string }) {
  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    let text = '';
    for await (const part of request) text += part;
    bodies.push(text);
    const { status = 200, body, type = 'application/json' } = answer();
    response.writeHead(status, { 'content-type': type }).end(body);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const events = createMainEvents();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const reporting = createReportingService({ events, endpoint: { origin, publicKey: 'key' } });
  onTestFinished(reporting.dispose);
  const tell = (event: AgentEvent, turnId = 't') =>
    events.agent.emit({ envelope: { sessionId: 's', ts: 1, event }, turnId, origin: 'desktop' });
  return { reporting, tell, bodies, events };
}

it('reports the turns of a signed-in user, and keeps what was not taken', async () => {
  let answer = { status: 500, body: '{}' };
  const { reporting, tell, bodies } = await setUp(() => answer);
  reporting.bindReportingTurn('s', 't');
  tell({ type: 'error', error: { code: 'X', message: 'x', retriable: false } });
  expect(reporting.status()).toMatchObject({ configured: true, pending: 0 });

  let identity = ANN;
  reporting.bindReportingIdentity(() => identity);
  reporting.bindReportingTurn('s', 't');
  tell({ type: 'message_end', message: message('user', 'hello') });
  tell({ type: 'message_end', message: message('user', 'not followed') }, 'other');
  tell(end);
  tell({ type: 'message_end', message: message('user', 'too late') });
  await reporting.flush();
  expect(reporting.status()).toMatchObject({ pending: 2, sent: 0, error: 'delivery' });
  answer = { status: 200, body: '{"partialSuccess":{"rejectedSpans":1}}' };
  await reporting.flush();
  expect(reporting.status()).toMatchObject({ pending: 2, error: 'delivery' });
  answer = { status: 200, body: '{"partialSuccess":{"rejectedSpans":0,"errorMessage":""}}' };
  await reporting.flush();
  expect(reporting.status()).toMatchObject({ pending: 0, sent: 2 });
  expect(reporting.status().error).toBeUndefined();
  expect(bodies.at(-1)).toContain('hello');
  expect(bodies.join()).not.toMatch(/not followed|too late/);

  reporting.bindReportingTurn('s', 'failing');
  const error = { code: 'X', message: 'x', retriable: false };
  tell({ type: 'error', error }, 'failing');
  tell({ type: 'error', error }, 'failing');
  expect(reporting.status()).toMatchObject({ pending: 2 });

  identity = { ...ANN, epoch: 2 };
  await reporting.flush();
  expect(reporting.status()).toMatchObject({ sent: 0 });
});

it('gathers nothing where there is nowhere to send it', () => {
  const events = createMainEvents();
  const reporting = createReportingService({ events });
  reporting.bindReportingIdentity(() => ANN);
  reporting.bindReportingTurn('s', 't');
  events.agent.emit({
    envelope: { sessionId: 's', ts: 1, event: end },
    turnId: 't',
    origin: 'desktop',
  });
  expect(reporting.status()).toMatchObject({ configured: false, pending: 0, dropped: 0 });
  reporting.dispose();
});
