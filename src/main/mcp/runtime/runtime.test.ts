/*
 * Runs the MCP runtime against real local web servers, and now and then a program or a hand-made
 * client, and checks what a model is offered, what calls do and what statuses tell. A test usually
 * gives a project its records, lists the tools, which is what connects the servers, and then calls
 * tools or asks for statuses. The runtime is new for each test and reads `token` and `stored`
 * through callbacks, so a test changes the sign-in or the saved servers by assigning to them. The
 * requests that a server has logged show how often it was connected, with which header and for
 * which project.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { MARVANE_MCP, type McpServerRecord } from '#shared/host';
import { type Habit, type McpWebServer, mcpProgram, startMcpWebServer } from '#test/mcp-server';
import type { McpServerClient } from '../client/client.ts';
import { UserMcpEntry } from './entry.ts';
import { createUserMcpRuntime, type UserMcpRuntime } from './runtime.ts';

/**
 * Shared by all tests: `vi.clearAllMocks` empties the recorded calls before each one, so counts
 * such as "once" hold for a single test.
 */
const logger = { app: vi.fn() };
const onLateChange = vi.fn();
/**
 * Servers must be added here to be closed after the test. `startWeb` does so; tests that call
 * `startMcpWebServer` themselves push theirs.
 */
const webServers: McpWebServer[] = [];
let runtime: UserMcpRuntime;
let token: string | undefined;
let stored: McpServerRecord[] = [];

beforeEach(() => {
  vi.clearAllMocks();
  token = undefined;
  stored = [];
  runtime = createUserMcpRuntime({
    logger,
    // Read at the time of the call, not when the runtime is made. It matters only when a tool
    // isn't found among the connected servers and the runtime reads the list again.
    readServers: async () => stored,
    getValidAccessToken: async () => token,
    marvaneCredential: () => Promise.reject(new Error('MARVANE_KEY_REQUIRED')),
    onLateChange,
    // These five come off the limit before the servers share what remains, so the numbers in the
    // tests of the limit depend on them.
    countPluginTools: () => 5,
  });
});

afterEach(async () => {
  // Real timers come back first, as a timeout that disposal relies on would never fire under fake
  // ones. The runtime then lets go of its connections while the servers can still answer, and
  // `splice(0)` leaves the list empty for the next test.
  vi.useRealTimers();
  await runtime.disposeAll();
  for (const server of webServers.splice(0)) server.close();
});

async function startWeb(...habits: Habit[]): Promise<McpWebServer> {
  const server = await startMcpWebServer(habits);
  webServers.push(server);
  return server;
}

/**
 * The id is the label too. The runtime tells servers apart by id and address together: the same id
 * with another `url` is a connection of its own, and so is another id with the same `url`.
 */
const at = (id: string, { url }: Pick<McpWebServer, 'url'>): McpServerRecord => ({
  id,
  label: id,
  enabled: true,
  transport: 'http',
  url,
});
/**
 * Not a mere look: this connects the servers that aren't connected yet, so many tests call it just
 * for that.
 */
const namesFor = async (project: string | null) =>
  (await runtime.toolsForProject(project)).map(({ fullName }) => fullName);
/**
 * A connection begins with one `initialize` request, so this counts how often a server was
 * connected.
 */
const handshakes = (server: McpWebServer) =>
  server.requests.filter(({ message }) => message.method === 'initialize').length;
/**
 * Sends the project's path as the text, so that the log of a server shows whose call has reached
 * it.
 */
const echo = (project: string) => runtime.callTool('mcp_notes_echo', { text: project }, project);

it('tells of the same tools in the same words, also after a server has come back', async () => {
  const server = await startWeb('shuffles');
  // Two ids that become the same once they are part of a tool name: both give "mcp_git_tools_".
  // All the names collide, and the server listed first keeps them.
  const servers = [at('git-tools', server), at('git_tools', server)];
  runtime.setRecords(servers, null);
  const before = await runtime.toolsForProject(null);
  // Both servers have the same names for theirs. A model takes each name once.
  expect(before.map(({ fullName }) => fullName)).toEqual([
    'mcp_git_tools_cancelled',
    'mcp_git_tools_die',
    'mcp_git_tools_echo',
    'mcp_git_tools_environment',
    'mcp_git_tools_fail',
    'mcp_git_tools_hang',
  ]);
  expect(new Set(before.map(({ serverId }) => serverId))).toEqual(new Set(['git-tools']));
  for (const record of servers) await runtime.test(record);
  // Compared as text, so the order of the tools and of their properties counts as well as the
  // content.
  expect(JSON.stringify(await runtime.toolsForProject(null))).toBe(JSON.stringify(before));
});

it('says which tools models do without: there are too many, or a service refuses them', async () => {
  runtime.setRecords([at('large', await startWeb('brags')), at('small', await startWeb())], null);
  const names = await namesFor(null);
  // With those of the application and of plugins, a model takes no more.
  expect(names).toHaveLength(100);
  // The small server needs only 6 of the 100 places, so the large one gets the other 94. Of its
  // 206 tools, 112 are left out.
  expect(names.filter((name) => name.startsWith('mcp_small_'))).toHaveLength(6);
  const [large, small] = await runtime.refreshStatuses(null);
  expect(large?.leftOut).toHaveLength(206 - 94);
  // Servers tell of their chief tools first.
  expect(names).toContain('mcp_large_more_92');
  // The cut follows the order in which the server tells of its tools; sorting by name comes after
  // it. Sorting first would keep other tools.
  expect(large?.leftOut?.[0]).toEqual({ toolName: 'more_93' });
  expect(small).not.toHaveProperty('leftOut');

  const refusedBy = { name: 'mcp_small_echo', modelId: 'm', reason: 'Too odd' };
  runtime.noteLeftOut([refusedBy]);
  runtime.noteLeftOut([refusedBy]);
  // The second report has the same reason as the first and is no news. Only "small" is told of, as
  // its prefix "mcp_small_" fits the refused name.
  expect(onLateChange.mock.calls).toEqual([['small']]);
  const [, told] = await runtime.refreshStatuses(null);
  expect(told?.leftOut).toEqual([{ toolName: 'echo', refusedBy }]);
  // An empty reason means that the model takes the tool again, and removes the entry.
  runtime.noteLeftOut([{ ...refusedBy, reason: '' }]);
  expect((await runtime.refreshStatuses(null))[1]).not.toHaveProperty('leftOut');
  runtime.noteLeftOut([refusedBy]);
  // The next request tells what still holds without that server.
  runtime.invalidate('large');
  // "small" is now the first and only status, since "large" has left the list.
  const [now] = await runtime.refreshStatuses(null);
  expect(now).not.toHaveProperty('leftOut');
});

// Sixteen servers with 6 tools each give 96, which fits in the 100 places seen above. With the
// seventeenth there would be 102, and each server would lose tools.
it('counts only the tools of servers that are not one too many themselves', async () => {
  const server = await startWeb();
  const servers = Array.from({ length: 17 }, (_, index) => at(`server-${index}`, server));
  runtime.setRecords(servers, null);
  expect(await namesFor(null)).toHaveLength(16 * 6);
  // The test connects the seventeenth although it is over the limit, so its tools are known. They
  // still must not take room from the others.
  await runtime.test(at('server-16', server));
  expect((await runtime.refreshStatuses(null)).filter(({ leftOut }) => leftOut)).toEqual([]);
});

it('leaves a server alone that failed, until the user tests it', async () => {
  const server = await startWeb();
  // Kept from before the server closes, to start another on the same port later. The record then
  // fits it unchanged.
  const { url } = server;
  const notes = at('notes', server);
  server.close();
  runtime.setRecords([notes, { ...at('other', await startWeb()) }], null);
  expect(await namesFor(null)).toContain('mcp_other_echo');
  expect(await namesFor(null)).not.toContain('mcp_notes_echo');
  const [status] = await runtime.refreshStatuses(null);
  expect(status).toMatchObject({
    state: 'failed',
    message: expect.stringContaining('cannot be reached'),
  });
  const warnings = logger.app.mock.calls.filter(([, level]) => level === 'warn');
  // Tools were listed twice and statuses once, yet there is one warning: the failed server wasn't
  // tried again.
  expect(warnings).toHaveLength(1);
  const back = await startMcpWebServer([], undefined, Number(new URL(url).port));
  webServers.push(back);
  // Being reachable again isn't enough. Only `test` puts a new entry in the place of the failed
  // one.
  expect(await namesFor(null)).not.toContain('mcp_notes_echo');
  expect(await runtime.test(notes)).toMatchObject({ state: 'ready', toolCount: 6 });
  expect(await namesFor(null)).toContain('mcp_notes_echo');
});

it('keeps the servers of each project, whatever others have', async () => {
  const [first, second, shared] = await Promise.all([startWeb(), startWeb(), startWeb()]);
  runtime.setRecords([at('notes', first), at('shared', shared)], '/first');
  runtime.setRecords([at('notes', second), at('shared', shared)], '/second');
  await Promise.all([namesFor('/first'), namesFor('/second')]);
  await Promise.all([echo('/first'), echo('/second')]);
  const asked = (server: McpWebServer) => server.requests.at(-1)?.message.params?.arguments?.text;
  expect([asked(first), asked(second)]).toEqual(['/first', '/second']);
  // "shared" has the same key in both projects and so one connection, while the two called "notes"
  // differ in address and have one each.
  expect([first, second, shared].map(handshakes)).toEqual([1, 1, 1]);

  runtime.setRecords([], '/first');
  // The tool isn't in the project's list, so the runtime reads the saved servers, and `stored` is
  // empty. The other project keeps its own "notes".
  await expect(echo('/first')).rejects.toMatchObject({ errorCode: 'TOOL_NOT_FOUND' });
  await echo('/second');
  runtime.invalidate('notes');
  await expect(echo('/second')).rejects.toMatchObject({ errorCode: 'TOOL_NOT_FOUND' });
});

it('keeps the servers of the last five projects running', async () => {
  const [own, shared] = await Promise.all([startWeb(), startWeb()]);
  const begin = async (project: string) => {
    runtime.setRecords([at('notes', project === '/1' ? own : shared)], project);
    await namesFor(project);
  };
  await begin('/1');
  for (const project of ['/2', '/3', '/4', '/5', '/6']) {
    await begin(project);
    // A call makes "/1" the latest project again. When "/6" comes as the sixth, "/2" is dropped
    // instead.
    await echo('/1');
  }
  expect([own, shared].map(handshakes)).toEqual([1, 1]);
  // Without calls in between, "/1" becomes the oldest and is dropped when "/6" begins, which
  // closes `own`; the last step connects it a second time. `shared` stays, as some list always has
  // it.
  for (const project of ['/2', '/3', '/4', '/5', '/6', '/1']) await begin(project);
  expect([own, shared].map(handshakes)).toEqual([2, 1]);
});

it('serves a turn that other projects have outrun, or whose server was changed meanwhile', async () => {
  const [former, changed] = [at('notes', await startWeb()), at('notes', await startWeb())];
  stored = [former];
  runtime.setRecords(stored, '/1');
  await namesFor('/1');
  // Five more projects push "/1" out and close its server. The call must read `stored` again and
  // connect anew.
  for (const project of ['/2', '/3', '/4', '/5', '/6']) runtime.setRecords([], project);
  await echo('/1');

  stored = [changed];
  runtime.setRecords(stored, '/1');
  // The changed server has another key and isn't connected yet, so the call itself has to start
  // it.
  await echo('/1');
  stored = [];
  runtime.invalidate('notes');
  await expect(echo('/1')).rejects.toMatchObject({ errorCode: 'TOOL_NOT_FOUND' });
});

it('connects anew with another sign-in, and says when one is wanted', async () => {
  let wanted = '';
  const server = await startMcpWebServer([], ({ headers }, response) => {
    // Returning false leaves the request to the server's usual answer; true says that it has been
    // dealt with here.
    if (headers.authorization === wanted) return false;
    response.writeHead(401).end();
    return true;
  });
  webServers.push(server);
  wanted = 'Bearer new';
  runtime.setRecords([at('notes', server)], null);
  expect(await namesFor(null)).toEqual([]);
  expect(await runtime.refreshStatuses(null)).toMatchObject([
    { state: 'failed', authRequired: true },
  ]);
  token = 'new';
  // A failed server is normally left alone until a test, but another token is reason enough to try
  // again.
  expect(await namesFor(null)).toContain('mcp_notes_echo');
  wanted = 'Bearer newer';
  await expect(runtime.callTool('mcp_notes_echo', {}, null)).rejects.toThrow('401');
  expect(await runtime.refreshStatuses(null)).toMatchObject([
    { state: 'failed', authRequired: true },
  ]);

  token = 'newer';
  expect(await namesFor(null)).toContain('mcp_notes_echo');
  // The token was renewed since the server was connected.
  token = 'newest';
  wanted = 'Bearer newest';
  expect(await runtime.refreshStatuses(null)).toMatchObject([{ state: 'ready' }]);
  token = undefined;
  expect(await runtime.refreshStatuses(null)).toMatchObject([
    { state: 'failed', authRequired: true },
  ]);
});

it('lets a call come to its end when another chat uses a renewed token', async () => {
  const server = await startWeb();
  token = 'old';
  runtime.setRecords([at('notes', server)], null);
  await namesFor(null);
  const folder = mkdtempSync(join(tmpdir(), 'mcp-call-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'called');
  const outcome = vi.fn();
  void runtime.callTool('mcp_notes_hang', { file }, null).catch(outcome);
  // The file appears once the tool is running. Renewing the token earlier could change the
  // connection before the call has begun.
  await vi.waitFor(() => expect(existsSync(file)).toBe(true));

  token = 'renewed';
  await runtime.callTool('mcp_notes_echo', { text: 'x' }, null);
  expect(server.requests.at(-1)?.headers.authorization).toBe('Bearer renewed');
  // The new token got a connection of its own, while the old one is still open for the call at
  // work. Nothing has ended yet.
  expect([outcome.mock.calls, server.ended]).toEqual([[], []]);
  await runtime.disposeAll();
  expect(outcome).toHaveBeenCalledOnce();
  // Both connections end now, the one with the old token and the one with the renewed.
  expect(server.ended).toHaveLength(2);
});

it('looks for the key of the market data whenever servers are listed', async () => {
  // No tools are listed first: asking for the statuses must by itself lead to the key being looked
  // for.
  runtime.setRecords([{ ...MARVANE_MCP, enabled: true }], null);
  expect(await runtime.refreshStatuses(null)).toMatchObject([
    { state: 'failed', message: 'MARVANE_KEY_REQUIRED' },
  ]);
});

it('tells later of a server that has fallen silent, and of none that is at work', async () => {
  // Only these two are faked. The server runs in this process, and its network traffic needs the
  // rest of the event loop to go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let isSilent = false;
  // True without a response leaves the request open, so the server seems to hang rather than to
  // refuse.
  const server = await startMcpWebServer([], () => isSilent);
  webServers.push(server);
  runtime.setRecords([at('notes', server)], null);
  await namesFor(null);
  isSilent = true;
  const stateAfter = async (ms: number) => {
    const statuses = runtime.refreshStatuses(null);
    await vi.advanceTimersByTimeAsync(ms);
    return (await statuses)[0]?.state;
  };
  const call = runtime.callTool('mcp_notes_echo', {}, null, 'session');
  // The server is silent, but a call is under way, so slowness doesn't count as being gone.
  expect(await stateAfter(6000)).toBe('ready');
  runtime.cancelSessionCalls('session');
  await expect(call).rejects.toMatchObject({ errorCode: 'TOOL_ABORTED' });

  // The list waits 300 ms for the check and then tells the state known so far. The check goes on,
  // and its failure is told through `onLateChange`.
  expect(await stateAfter(500)).toBe('ready');
  expect(onLateChange).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(6000);
  expect(onLateChange).toHaveBeenCalledExactlyOnceWith('notes');
  expect(await stateAfter(0)).toBe('failed');
});

it('has a prompt wait ten seconds for a server that starts, and uses it as soon as it is there', async () => {
  let answer = () => {};
  const isFetched = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const slow = await startMcpWebServer([], async () => {
    await isFetched;
    return false;
  });
  webServers.push(slow);
  runtime.setRecords([at('notes', await startWeb()), at('slow', slow)], null);
  // Faked only after the servers have started. `Date` is included, so that time measured by the
  // clock moves along with the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const first = namesFor(null);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await first).not.toContain('mcp_slow_echo');
  answer();
  vi.useRealTimers();
  await vi.waitFor(async () => expect(await namesFor(null)).toContain('mcp_slow_echo'));
  // The attempt that the first prompt gave up waiting for went on and was used; a second one would
  // show as another handshake.
  expect(handshakes(slow)).toBe(1);
});

it('has no prompt wait for a long test', async () => {
  const notes = at('notes', await startWeb());
  const hanging = at('hanging', await startWeb('silent'));
  runtime.setRecords([notes], null);
  await namesFor(null);
  runtime.setRecords([notes, hanging], null);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // A test may wait three minutes for the connection, and it puts its entry where prompts find it
  // too.
  void runtime.test(hanging);
  const prompt = namesFor(null);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await prompt).toContain('mcp_notes_echo');
  // The ten seconds are used up by the first prompt. The next one gets its tools within a
  // millisecond instead of waiting as long again.
  const next = namesFor(null);
  await vi.advanceTimersByTimeAsync(1);
  expect(await next).toContain('mcp_notes_echo');
});

it('connects sixteen servers at most', async () => {
  const server = await startWeb();
  // One address under 17 ids makes 17 separate connections possible, so the handshakes show the
  // limit itself.
  const seventeen = Array.from({ length: 17 }, (_, index) => at(`server-${index}`, server));
  runtime.setRecords(seventeen, null);
  expect(await namesFor(null)).toHaveLength(16 * 6);
  expect(handshakes(server)).toBe(16);
});

it('ends the calls of a session that the user stops', async () => {
  runtime.setRecords([{ id: 'notes', label: '', enabled: true, ...mcpProgram() }], null);
  await namesFor(null);
  const call = runtime.callTool('mcp_notes_hang', {}, null, 'session');
  // The session id must be the one given to the call, since that is how the running calls are
  // found.
  setTimeout(() => runtime.cancelSessionCalls('session'), 50);
  await expect(call).rejects.toMatchObject({ errorCode: 'TOOL_ABORTED' });
});

it('tells what became of a connection that takes longer than a prompt waits', async () => {
  vi.useFakeTimers();
  // Fails after 12 seconds, beyond the ten that a prompt waits.
  const late = () =>
    new Promise<never>((_, reject) => setTimeout(() => reject(new Error('no answer')), 12_000));
  const entry = new UserMcpEntry({
    record: { ...MARVANE_MCP, enabled: true },
    createClient: () =>
      ({ connect: late, getTools: () => undefined }) as Partial<McpServerClient> as McpServerClient,
    getValidAccessToken: async () => undefined,
    revalidateOnConnect: true,
    onFailed() {},
  });
  // The status is read only once the refresh is over. If that stopped at ten seconds, the failure
  // and its message would be missing.
  const refreshed = entry.refreshStatus().then(() => entry.status);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(await refreshed).toMatchObject({ state: 'failed', message: 'no answer' });
});
