/*
 * Runs an installed remote host against a test service and talks to it as desktops do: pairing,
 * prompts, approvals, plans, restarts and the sealed connection. The tests share one host and one
 * session and depend on their order. The first one earns the token with which the later ones
 * connect, the third enters the key without which no turn starts, and those that kill the host put
 * the new program into the shared variable. The last one deletes the session that the others have
 * written in.
 */
import { once } from 'node:events';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { request as httpRequest } from 'node:http';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AgentEvent } from '#shared/chat';
import type { RacpEvent } from '#shared/racp';
import { temporaryFolder } from '#test/host-core';
import { connectDesktop, installRemoteHost } from '#test/remote-host';
import { type RunningService, startService } from '#test/service';
import { exchangePairingToken, wsClientTransport } from '../src/main/remote/client/index.ts';

type Desktop = Awaited<ReturnType<typeof connectDesktop>>;

const folder = temporaryFolder();
let service: RunningService;
let host: ReturnType<typeof installRemoteHost>;
/**
 * Replaced whenever a test starts the host again, so helpers read the address from here at the
 * time of the call.
 */
let running: Awaited<ReturnType<typeof host.start>>;
/**
 * Empty until the first test has paired; the tests after it can't connect without it.
 */
let token: string;

const clientInfo = { name: 'a test', version: '1' };
const pair = (pairingToken: string) =>
  exchangePairingToken({ url: running.url, pairingToken, label: 'laptop', clientInfo });

beforeAll(async () => {
  service = await startService(join(folder.path, 'service'));
  host = installRemoteHost(join(folder.path, 'home'), {});
  await mkdir(host.dataDir, { recursive: true });
  // The host learns the address of the service from this file in its data folder, so it has to be
  // written before the start.
  await writeFile(join(host.dataDir, 'environment'), `TESSARY_SERVICE_URL=${service.url}\n`);
  running = await host.start();
});
afterAll(async () => {
  await host.end();
  await service.stop();
  folder.remove();
});

/** A desktop that watches the one session that is there. */
async function watch(): Promise<Desktop & { sessionId: string }> {
  const desktop = await connectDesktop(running.url, token);
  const { sessions } = await desktop.request('session/list');
  const sessionId = sessions[0]?.id ?? '';
  // Without a subscription this desktop would wait in vain for the events of the session.
  await desktop.request('events/subscribe', { scope: 'session', sessionId });
  return { ...desktop, sessionId };
}

/**
 * The text serves as the request id as well. What is in the last argument is laid over the rest,
 * such as a queue admission or an idempotency key.
 */
const prompt = ({ request, sessionId }: Desktop & { sessionId: string }, text: string, more = {}) =>
  request('turn/start', { sessionId, input: { text }, context: { requestId: text }, ...more });

const agentEvent = ({ payload }: RacpEvent) => (payload as { event?: AgentEvent }).event;
const end = (event: RacpEvent) => agentEvent(event)?.type === 'agent_end';

/**
 * Asks the host for its snapshot instead of collecting events, so it also shows what was said
 * before this desktop came. Tool messages are left out of the result: a prompt and its reply give
 * ['say hello', 'hello'].
 */
const transcript = async ({ request, sessionId }: Desktop & { sessionId: string }) => {
  const { snapshot } = await request('session/attach', { sessionId, includeSnapshot: true });
  const messages = snapshot?.items.map(({ content }) => content) ?? [];
  // A message that was stored or sent twice would make the set smaller than the list.
  expect(new Set(messages.map(({ id }) => id)).size).toBe(messages.length);
  // Long results cross a thin line once.
  expect(messages.filter(({ toolResult, content }) => toolResult && content)).toEqual([]);
  return messages.flatMap(({ role, content }) => (role === 'tool' ? [] : content));
};

it('lets a desktop in by a token that serves once, and keeps nothing that opens the door', async () => {
  const { pairingToken } = running;
  await expect(connectDesktop(running.url, 'guessed')).rejects.toMatchObject({
    code: 'REMOTE_AUTH_FAILED',
  });
  // The pairing token does open a connection, but not one that may ask for sessions.
  const pairing = await connectDesktop(running.url, pairingToken);
  await expect(pairing.request('session/list')).rejects.toMatchObject({ code: 'FORBIDDEN' });
  pairing.close();

  // Both go out at the same time, so the host must use up the token in one step. If it checked
  // first and marked it later, both could win.
  const outcomes = await Promise.allSettled([pair(pairingToken), pair(pairingToken)]);
  const tokens = outcomes.flatMap((outcome) =>
    outcome.status === 'fulfilled' ? outcome.value : [],
  );
  expect(tokens).toHaveLength(1);
  [token = ''] = tokens;
  await expect(pair(pairingToken)).rejects.toMatchObject({ code: 'REMOTE_AUTH_FAILED' });

  const file = join(host.dataDir, 'paired-devices.json');
  const stored = await readFile(file, 'utf8');
  expect(stored).toContain('laptop');
  expect(stored).not.toContain(token);
  // The mask keeps the rights of the group and of others: 0o600 gives 0, while 0o644 would give
  // 0o044.
  expect((await stat(file)).mode & 0o077).toBe(0);
});

// The headers of a row are laid over a request that is otherwise in order. The first two rows thus
// carry the valid token and are refused for their origin or host alone.
it.each([
  ['a page of another site', { origin: 'https://elsewhere.example' }, 403],
  ['another name for this machine', { host: 'elsewhere.example' }, 403],
  ['nobody', { authorization: '' }, 401],
])('refuses %s before anything is said', async (_who, headers, status) => {
  // A bare HTTP request, since the test needs to set these headers itself and to read the status.
  // An accepted upgrade counts as 101, so it fails the comparison instead of leaving the test
  // waiting.
  const response = await new Promise<number | undefined>((resolve, reject) => {
    httpRequest(running.url.replace('ws:', 'http:'), {
      headers: {
        authorization: `Bearer ${token}`,
        connection: 'Upgrade',
        upgrade: 'websocket',
        'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
        'sec-websocket-version': '13',
        'sec-websocket-protocol': 'wexa-racp.v1.jsonrpc',
        ...headers,
      },
    })
      .on('response', ({ statusCode }) => resolve(statusCode))
      .on('upgrade', () => resolve(101))
      .on('error', reject)
      .end();
  });
  expect(response).toBe(status);
});

it('says how to enter a missing key, and takes one from whoever sits at that machine', async () => {
  const desktop = await watch();
  await expect(prompt(desktop, 'say hello')).rejects.toMatchObject({
    code: 'REMOTE_KEY_MISSING',
    message: expect.stringContaining('wexa-host.js --key'),
  });
  expect(await host.enterKey('sk-wrong')).toMatch(/not stored/);
  expect(await host.enterKey(service.key)).toMatch(/is stored/);
  const { turn } = await prompt(desktop, 'say hello');
  // What the predicate returns is what the wait resolves to, so this is the id of the turn that
  // ended.
  await expect(desktop.next((event) => end(event) && event.turnId)).resolves.toBe(turn.id);
  expect(await transcript(desktop)).toEqual(['say hello', 'hello']);
  desktop.close();
});

it('goes on with a turn whose desktop is gone, and asks the next one what it waits for', async () => {
  const first = await watch();
  await prompt(first, 'run echo bread > bread.txt, then say done');
  await first.next(({ kind }) => kind === 'approval.requested');
  // The approval is still open when the only desktop that has seen it goes away.
  first.close();

  const second = await watch();
  // The request was raised before this desktop connected, so the host has to tell it again.
  const approval = await second.next(
    (event) => event.kind === 'approval.requested' && event.payload,
  );
  expect(approval).toMatchObject({ toolName: 'Bash', argsPreview: { command: /bread/ } });
  await second.request('approval/respond', {
    approvalId: approval.id,
    decision: 'allow-session',
    context: { requestId: 'allow' },
  });
  // The file is certain to be there only after the turn has run to its end.
  await second.next(end);
  expect(await readFile(join(folder.path, 'home/bread.txt'), 'utf8')).toBe('bread\n');
  expect((await transcript(second)).at(-1)).toMatch(/done$/);
  second.close();
});

it('tells every desktop that a plan was answered by one of them', async () => {
  const [first, second] = [await watch(), await watch()];
  // Changes of the session's state are awaited in the host scope, which the session subscription
  // doesn't cover.
  await second.request('events/subscribe', { scope: 'host' });
  await prompt(first, 'make a plan for tides');
  const plan = await first.next(
    (event) =>
      event.kind === 'approval.requested' && event.payload.kind === 'plan' && event.payload,
  );
  await first.next(end);
  const planningState = (event: RacpEvent) =>
    event.kind === 'session.changed' && 'session' in event.payload
      ? event.payload.session?.planningState
      : undefined;
  await second.next((event) => planningState(event) === 'awaiting_approval');
  // Marks where the answer falls in the list of events, so that a state from before it can't
  // satisfy the check below.
  const heard = second.events.length;
  const answer = { approvalId: plan.id, decision: 'reject', context: { requestId: 'no' } } as const;
  await first.request('approval/respond', answer);
  await vi.waitFor(() => {
    // Events without a planning state drop out. As long as none has come, the last entry is
    // undefined, the match fails and the wait tries again.
    const states = second.events.slice(heard).flatMap((event) => planningState(event) ?? []);
    expect(states.at(-1)).toMatch(/inactive|planning/);
  });
  first.close();
  second.close();
});

it('starts one turn for one key, however often it is asked', async () => {
  const desktop = await watch();
  const once = { idempotencyKey: 'once' };
  // Two requests at the same time and a third after the turn has ended: three answers, which must
  // name one turn.
  const turns = await Promise.all([1, 2].map(() => prompt(desktop, 'say once', once)));
  await desktop.next(end);
  turns.push(await prompt(desktop, 'say once', once));
  expect(new Set(turns.map(({ turn }) => turn.id)).size).toBe(1);
  expect((await transcript(desktop)).filter((text) => text === 'say once')).toHaveLength(1);
  desktop.close();
});

it.each(['SIGTERM', 'SIGKILL'] as const)(
  'is there again after %s in the middle of a turn, with all that was said',
  async (signal) => {
    const before = await watch();
    // Taken before the kill, as the beginning that the transcript must still have afterwards.
    const known = await transcript(before);
    await prompt(before, 'run sleep 30');
    // Waits behind the sleeping turn, so its reply at the end shows that the queue has outlived
    // the program too.
    await prompt(before, `say back from ${signal}`, { admission: 'queue' });
    // Makes sure that the signal strikes while the tool is at work and not before the turn has
    // begun.
    await before.next((event) => agentEvent(event)?.type === 'tool_start');

    host.install();
    const { child, url } = running;
    // Listened for before the kill, since an exit that nobody listens for yet would be missed.
    const gone = once(child, 'exit');
    child.kill(signal);
    // The installer waits ten seconds for the former program, but the next one starts in any case.
    const starting = host.start();
    await gone;
    running = await starting;
    // Paired desktops have stored this address, so a new program must come up under the same one.
    expect(running.url).toBe(url);

    const after = await watch();
    await vi.waitFor(async () => {
      const texts = await transcript(after);
      expect(texts.slice(0, known.length)).toEqual(known);
      expect(texts.at(-1)).toBe(`back from ${signal}`);
    });
    after.close();
  },
);

// Puts a plain TCP server on the port of the dead host and records what the client sends there.
// Afterwards the real host comes back and shows that the same token still gives a sealed
// connection.
it('is told no token by a desktop that knows it when somebody else has taken its place', async () => {
  const gone = once(running.child, 'exit');
  running.child.kill('SIGKILL');
  await gone;
  const heard: string[] = [];
  const { port } = new URL(running.url);
  const stranger = createServer((socket) => {
    socket
      .on('error', () => {})
      .on('data', (piece) => {
        // Latin-1 turns each byte into one character, so no byte gets lost before the search for
        // the token.
        heard.push(piece.toString('latin1'));
        socket.end('HTTP/1.1 400 Bad Request\r\n\r\n');
      });
  }).listen(Number(port), '127.0.0.1');
  await once(stranger, 'listening');
  const open = wsClientTransport({ url: running.url, token, mustSeal: true });
  await expect(open()).rejects.toMatchObject({ errorCode: 'REMOTE_CONNECTION_FAILED' });
  // Without this, a client that had sent nothing at all would pass the next check.
  expect(heard.join('')).not.toBe('');
  expect(heard.join('')).not.toContain(token);
  // The host needs the port back before it can start again.
  await new Promise((closed) => stranger.close(closed));

  running = await host.start();
  const sealed = vi.fn();
  const back = { url: running.url, token, onSealed: sealed };
  (await wsClientTransport(back)()).close();
  expect(sealed).toHaveBeenCalledOnce();
  const unknown = { url: running.url, token: 'unknown', mustSeal: true };
  await expect(wsClientTransport(unknown)()).rejects.toMatchObject({
    errorCode: 'REMOTE_AUTH_FAILED',
  });
});

it('always has a session, since a desktop can make none', async () => {
  const desktop = await watch();
  await desktop.request('events/subscribe', { scope: 'host' });
  await desktop.request('session/delete', { sessionId: desktop.sessionId });
  // The wait resolves to the payload of the event, which must name the session that the list now
  // has in first place.
  const made = await desktop.next(({ kind, payload }) => kind === 'session.created' && payload);
  const { sessions } = await desktop.request('session/list');
  expect(made).toMatchObject({ session: { id: sessions[0]?.id, title: expect.any(String) } });
  desktop.close();
});
