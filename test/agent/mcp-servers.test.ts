/*
 * Drives chats of one running application against tool servers registered with its host, and
 * judges them by the agent events that come out. All tests share the application and one array of
 * events, which ask empties before it sends a prompt. A test therefore asks, waits with until for
 * the event that closes the turn, and then checks reply. Events are not told apart by session, so
 * a test must let one turn finish before it asks again.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AgentEventEnvelope } from '#shared/chat';
import { mcpProgram } from '#test/mcp-server';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

// Servers that the user has set up, in a chat of the whole application.

let whole: WholeApplication;
/**
 * The listener and the helpers below hold this very array, so it is emptied in place and never
 * replaced.
 */
const events: AgentEventEnvelope['event'][] = [];

beforeAll(async () => {
  whole = await startWholeApplication();
  const { application } = whole;
  application.events.agent.event(({ envelope }) => events.push(envelope.event));
  // The third command is not meant to exist. It stays registered during all the tests, so they
  // also show that a server that cannot start does not hold up the others.
  const servers = [
    { id: 'notes', ...mcpProgram() },
    { id: 'io-github-somebody-whose-server-has-a-very-long-name', ...mcpProgram() },
    { id: 'broken', transport: 'stdio' as const, command: 'no-such-program' },
  ];
  for (const server of servers) {
    // The server is spread last, so a label or enabled of its own would win over these defaults.
    await application.children.host?.call('mcp.upsert', {
      server: { label: server.id, enabled: true, ...server },
    });
  }
});

afterAll(() => whole.end());

async function startChat(permissionMode: 'ask' | 'auto') {
  const { invokeInternal } = whole.application;
  const { session } = await invokeInternal('sessionCreate', { permissionMode });
  return {
    async ask(content: string) {
      // Without this, until('agent_end') would find the end of an earlier turn and return at once,
      // and reply would give the old answer.
      events.length = 0;
      // The session may still be at the end of the turn before, as when somebody writes fast.
      await invokeInternal('agentPrompt', { sessionId: session.id, content, admission: 'queue' });
    },
    stop: () => invokeInternal('agentAbort', { sessionId: session.id }),
  };
}

/**
 * Polls because waitFor tries again as long as the callback throws. The newest event of the type
 * wins, and one that is already in the array is returned at once.
 */
const until = (type: AgentEventEnvelope['event']['type']) =>
  vi.waitFor(() => {
    const event = events.findLast((entry) => entry.type === type);
    if (!event) throw new Error(`no ${type} yet`);
    return event;
  });

/**
 * flatMap takes a content that is a string as one item and spreads one that is an array, so this
 * is the last piece of the last message that has any.
 */
const reply = () =>
  events.flatMap((event) => (event.type === 'message_end' ? event.message.content : [])).at(-1);

it('runs the tool of a server, also one with a name that no model takes', async () => {
  const chat = await startChat('auto');
  await chat.ask('use notes_echo with {"text":"Hello"}');
  await until('agent_end');
  expect(reply()).toBe('It answered: Hello');
  await chat.ask('use very_long_name_echo with {"text":"Hello again"}');
  await until('agent_end');
  expect(reply()).toBe('It answered: Hello again');
  // The tool started before agent_end, so this finds the event without waiting. The prompt gave
  // only the tail of the name, while the event has it in full, with the hyphens of the id turned
  // into underscores.
  const call = await until('tool_start');
  expect(call).toMatchObject({
    toolName: 'mcp_io_github_somebody_whose_server_has_a_very_long_name_echo',
  });
});

it("asks the service's own server, with the key of the chats", async () => {
  const server = { id: 'mcp-marvane-default', enabled: true };
  await whole.application.children.host?.call('mcp.setEnabled', server);
  const chat = await startChat('auto');
  await chat.ask('use quote with {"symbol":"TSRY"}');
  await until('agent_end');
  // The price may vary, so only its form with two decimals is checked.
  expect(reply()).toMatch(/^It answered: TSRY: \d+\.\d\d$/);
});

it('tells the agent why a server failed, and goes on', async () => {
  const chat = await startChat('auto');
  await chat.ask('use notes_die then use notes_echo with {"text":"back"}');
  await until('agent_end');
  // The failure belongs to the first of two tools, and reply shows only what came last, so all the
  // events are searched for it.
  expect(JSON.stringify(events)).toContain('mcp server exited with code 3: out of cheese');
  expect(reply()).toBe('It answered: back');
});

it('asks before it runs a tool, and ends it when the user stops the turn', async () => {
  const { invokeInternal, children } = whole.application;
  const chat = await startChat('ask');
  const begun = join(whole.folder, 'begun');
  await chat.ask(`use notes_hang with ${JSON.stringify({ file: begun })}`);
  const request = await vi.waitFor(async () => {
    const pending = await children.host?.call('permissions.pending');
    const [first] = pending?.requests ?? [];
    if (!first) throw new Error('nobody was asked');
    return first;
  });
  expect(request.toolName).toBe('mcp_notes_hang');
  await invokeInternal('toolResolvePermission', {
    requestId: request.requestId,
    decision: 'allow-once',
  });
  // The tool creates this file when it runs. Stopping earlier could end the turn before there is a
  // call to cancel.
  await vi.waitFor(() => expect(existsSync(begun)).toBe(true));
  await chat.stop();
  await until('tool_end');
  // The second chat asks the same server what became of the call. It runs in auto mode, so no
  // permission holds it up.
  const other = await startChat('auto');
  await other.ask('use notes_cancelled');
  await until('agent_end');
  expect(reply()).toContain('"reason":"cancelled"');
});
