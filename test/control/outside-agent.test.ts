/*
 * Starts the whole application and works in it from outside, as an MCP client of its control
 * server, while reading the window's text to see that it follows. Tool calls go through call, and
 * invoke wraps the operations that answer for the user. The tests share one application and must
 * run in order: the second relies on the project from the first, and the third deletes the first
 * one's session and adds to the text that the second left in the composer.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { McpServerClient } from '#main/mcp';
import { type JsonRecord, record, recordsOf } from '#shared/values';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

let whole: WholeApplication;
let client: McpServerClient;
let projectPath: string;

/**
 * Rejects while the file is missing or incomplete, which makes the waitFor around it try again.
 */
const readConnection = async () =>
  JSON.parse(await readFile(join(whole.application.dataDir, 'mcp-control.json'), 'utf8'));

beforeAll(async () => {
  // Must be set before the application starts. Port 0 lets the system choose a free one, so the
  // address has to be read from the file.
  Object.assign(process.env, { WEXA_DESKTOP_MCP_CONTROL: '1', WEXA_DESKTOP_MCP_PORT: '0' });
  whole = await startWholeApplication();
  const { url, token } = await vi.waitFor(readConnection);
  // The service's address is read when its rules are loaded.
  const { createMcpServerClient } = await import('#main/mcp');
  client = createMcpServerClient({
    server: { id: 'desktop', transport: 'http', url },
    values: { authorization: `Bearer ${token}` },
  });
  projectPath = join(whole.folder, 'project');
  await mkdir(projectPath);
});
afterAll(async () => {
  // The client goes first, while the server it talks to still runs.
  await client.close();
  await whole.end();
});

/**
 * An answer without structured content becomes an empty record, so a missing field shows up in the
 * test's own checks.
 */
async function call(tool: string, input?: JsonRecord): Promise<JsonRecord> {
  const answer = record(await client.callTool(tool, input));
  return record(answer?.structuredContent) ?? {};
}
const invoke = (operation: string, ...args: unknown[]) =>
  call('wexa_desktop_invoke', { operation, args, confirm: true });

/** Waits until the agent waits for an answer of the kind. */
const waitingFor = (kind: 'permissions' | 'questions', sessionId: string) =>
  vi.waitFor(async () => {
    const { waiting } = await call('wexa_agent_status', { sessionId });
    const [request] = recordsOf(record(waiting)?.[kind]);
    // Throwing is what makes waitFor ask again. Without it, the first empty list would end the
    // wait with undefined.
    if (!request) throw new Error(`no ${kind} wait`);
    return request;
  });

const pageShows = (text: string) =>
  vi.waitFor(async () =>
    expect(await whole.page.evaluate('document.body.innerText')).toContain(text),
  );

it('lets an outside agent work in a session, while the window follows', async () => {
  // The number of tools is fixed here, so adding or removing one has to be matched in this line.
  expect(await client.connect()).toHaveLength(24);
  const created = await call('wexa_session_create', { title: 'From outside', projectPath });
  const sessionId = String(record(created.session)?.id);
  const prompt = (content: string) => call('wexa_agent_prompt', { sessionId, content });
  const isIdle = () =>
    vi.waitFor(async () => {
      const { status } = await call('wexa_agent_status', { sessionId });
      expect(status).toMatchObject({ isRunning: false });
    });

  await prompt('ask me which colour: red or green');
  // The turn stands still until the question is answered, so the page can be checked in the
  // meantime.
  const { requestId, questions } = await waitingFor('questions', sessionId);
  expect(questions).toMatchObject([{ options: ['red', 'green'] }]);
  await pageShows('From outside');
  await pageShows('ask me which colour');
  // The answers are a list of lists, one inner list for each question.
  await invoke('agent/askTool/resolve', { sessionId, requestId, answers: [['green']] });
  await isIdle();

  await prompt('write list.txt with bread');
  const permission = await waitingFor('permissions', sessionId);
  await pageShows('list.txt');
  // Allows this one write only. The request's id links the decision to the tool that waits.
  await invoke('tool/resolvePermission', {
    requestId: permission.requestId,
    decision: 'allow-once',
  });
  // The file is read only after the turn has ended, since the write starts after the permission.
  await isIdle();
  expect(await readFile(join(projectPath, 'list.txt'), 'utf8')).toContain('bread');
});

it('leaves whoever writes where they are, and lists the session or project beside', async () => {
  const js = (script: string) => whole.page.evaluate(script);
  // The text is inserted at the caret, as typing would do, so the composer needs the focus first.
  await js(`document.querySelector('.composer-input').focus()`);
  await js(`document.execCommand('insertText', false, 'Half a sentence')`);
  const elsewhere = join(whole.folder, 'elsewhere');
  await mkdir(elsewhere);
  await call('wexa_session_create', { title: 'Other work', projectPath: elsewhere });
  await pageShows('Other work');
  // A function, because the text is read again after the project has been opened.
  const written = () => js(`document.querySelector('.composer-input').innerText`);
  // The new session belongs to another project and is listed, but the window hasn't moved to it
  // and the draft is untouched.
  expect(await written()).toBe('Half a sentence');

  const third = join(whole.folder, 'third-project');
  await mkdir(third);
  await call('wexa_project_open', { path: third });
  await pageShows('third-project');
  // The window's requests still mean the project that it shows.
  await vi.waitFor(async () =>
    expect(await call('wexa_project_get')).toMatchObject({ workspace: { path: projectPath } }),
  );
  expect(await written()).toBe('Half a sentence');
});

it('leaves the user what they write in a session that it deletes', async () => {
  const { sessions } = await whole.application.invokeInternal('sessionList');
  // Found by its title, as the first test keeps the id to itself.
  const shown = sessions.find(({ title }) => title === 'From outside');
  await call('wexa_session_delete', { id: shown?.id, confirm: true });
  // This text shows that the window has left the deleted session.
  await pageShows('What can we build in');
  // There is no focus call here on purpose: the words reach the end of the draft only if the focus
  // and the caret are still there.
  await whole.page.evaluate(`document.execCommand('insertText', false, ', ended')`);
  const written = `document.querySelector('.composer-input').innerText`;
  expect(await whole.page.evaluate(written)).toBe('Half a sentence, ended');
});
