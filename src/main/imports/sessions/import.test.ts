/*
 * Runs the whole session import against real files in a temporary home folder. A test writes files
 * the way one of the tools lays them out, calls scan, and passes what it found to run, which hands
 * each chat to a fake host. That host keeps the sessions in a map, so a test compares what arrived
 * there, not what an importer returned. The first four tests of chats take one tool's format each;
 * the later ones cover ids, long files, limits, repeated imports, copies and bad times.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import type { HostMethods } from '#shared/host';
import { type ProviderRow, TESSARY_BASE_URL, TESSARY_VENDOR_KEY } from '#shared/models';
import { createFakeHost } from '#test/fake-host';
import { createSessionImport } from './import.ts';

type Imported = Parameters<HostMethods['session.import']>[0];

/**
 * The only provider that the fake host lists. A chat with the model "opus" gets this provider and
 * model, while one that names provider "p" and model "m" matches nothing here, so its expected
 * session has neither field.
 */
const SERVICE = {
  id: 'service',
  vendorKey: TESSARY_VENDOR_KEY,
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  models: [{ id: 'opus' }],
} as ProviderRow;

let home: string;
// Each test has a home of its own, since scan reads whatever lies below it and chats of an earlier
// test would show up in the counts.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
});

/** A document, or the lines of a JSONL file. */
function write(path: string, content: object | (object | string)[]): void {
  // A string goes into the file as it is, which is how tests write broken lines and broken
  // documents; all else becomes JSON on one line.
  const lines = Array.isArray(content) ? content : [content];
  const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)));
  mkdirSync(dirname(join(home, path)), { recursive: true });
  // There is no newline after the last line, so the readers also have to take a line that ends
  // with the file.
  writeFileSync(join(home, path), text.join('\n'));
}

/**
 * The result of a scan stays inside the importer made here, so scan and run have to come from the
 * same call. With a second one, run would know of no chats.
 */
function setUp() {
  const imported = new Map<string, Imported>();
  const host = createFakeHost({
    'providers.list': { providers: [SERVICE] },
    'session.import': (params) => {
      // The first import of an id wins. A later one is answered with false and leaves the stored
      // messages as they were.
      const isNew = !imported.has(params.session.id);
      if (isNew) imported.set(params.session.id, params);
      return { imported: isNew };
    },
  });
  const app = vi.fn();
  const history = createSessionImport({ logger: { app }, home });
  return { ...history, host: () => host, imported, app };
}

/** A message as a person would see it. */
const seen = ({ role, content, toolName, toolArgs, toolStatus }: TranscriptMessage) =>
  role === 'tool'
    ? `${toolName}(${JSON.stringify(toolArgs) ?? ''}) ${toolStatus}: ${content}`
    : `${role}: ${content}`;

/** Imports all that there is: the sessions without what every one has, and their messages. */
async function importAll() {
  const { scan, run, host, imported } = setUp();
  const { sessions } = await scan();
  await run(host, sessions);
  // Several are taken at once.
  const newestFirst = sessions.map(({ source, externalId }) => `import-${source}-${externalId}`);
  // The map holds sessions in the order in which they arrived, which can differ from run to run,
  // so they are looked up in the order of the scan. A chat that was not imported is missing from
  // the result instead of failing here.
  const found = newestFirst.flatMap((id) => imported.get(id) ?? []);
  return found.map(({ session, messages }) => ({
    session,
    said: messages.map(seen),
    times: [...new Set(messages.map(({ createdAt }) => createdAt))],
  }));
}

/**
 * For example, at(5) is 2026-01-02T03:05:00.000Z. Without the padding, minutes below ten would not
 * be ISO text, and would not equal what toISOString gives back.
 */
const at = (minute: number) => `2026-01-02T03:${String(minute).padStart(2, '0')}:00.000Z`;
/**
 * Has a line break and more than 48 characters, so it takes both steps of truncateTitle. "Fix the
 * " has 8 characters and eight times "very " has 40, so the cut falls after the eighth "very " and
 * its space stays before the ellipsis. The message itself keeps the full text.
 */
const longTitle = `Fix\nthe ${'very '.repeat(20)}broken build`;

// Tool rows follow the order of the results, not of the calls: t2 is answered first, so Read comes
// before Bash. The command, the broken line, the side chain and the text beside tool results bring
// no message. The command's time still counts as the start of the chat, which is why createdAt is
// minute 1 while the first message has minute 2.
it('brings the chats of one tool: JSONL with blocks', async () => {
  const line = (type: string, minute: number, content: unknown, more = {}) => ({
    type,
    timestamp: at(minute),
    cwd: '/work',
    message: { role: type, content, ...more },
  });
  write('.claude/projects/-work/abc.jsonl', [
    { type: 'summary' },
    'half a li',
    line('user', 1, '<command-name>/clear</command-name>'),
    line('user', 2, longTitle),
    line(
      'assistant',
      3,
      [
        { type: 'text', text: 'Looking.' },
        { type: 'tool_use', id: 't1', name: 'Bash', input: { command: 'make' } },
        { type: 'tool_use', id: 't2', name: 'Read', input: { path: 'a' } },
      ],
      { model: 'opus' },
    ),
    line('user', 4, [
      { type: 'tool_result', tool_use_id: 't2', content: [{ type: 'text', text: 'A' }] },
      { type: 'tool_result', tool_use_id: 't1', content: 'no rule', is_error: true },
      { type: 'text', text: 'dropped' },
    ]),
    { ...line('assistant', 9, 'aside'), isSidechain: true },
    line('assistant', 5, [{ type: 'text', text: 'It is broken.' }]),
  ]);
  expect(await importAll()).toEqual([
    {
      session: {
        id: 'import-claude-code-abc',
        title: 'Fix the very very very very very very very very …',
        projectPath: '/work',
        providerId: 'service',
        modelId: 'opus',
        mode: 'agent',
        createdAt: at(1),
        updatedAt: at(5),
      },
      said: [
        `user: ${longTitle}`,
        'assistant: Looking.',
        'Read({"path":"a"}) success: A',
        'Bash({"command":"make"}) error: no rule',
        'assistant: It is broken.',
      ],
      times: [2, 3, 4, 5].map(at),
    },
  ]);
});

// File names and times disagree on purpose: a.json is from minute 3 and b.json from minute 2, so
// the messages are only right when sorted by time. Within the reply, the text comes before the
// tool row, although the tool is in the first part.
it('brings the chats of one tool: a document for each part', async () => {
  const storage = '.local/share/opencode/storage';
  const time = (minute: number) => ({ created: Date.parse(at(minute)) });
  write(`${storage}/session/p/ses_1.json`, {
    id: 'ses_1',
    title: 'Tests',
    directory: '/work',
    time: { ...time(1), updated: Date.parse(at(9)) },
  });
  // Has no message folder, so the scan leaves it out.
  write(`${storage}/session/p/ses_2.json`, { id: 'ses_2', title: 'never used' });
  const reply = { id: 'm1', role: 'assistant', providerID: 'p', modelID: 'm', time: time(3) };
  write(`${storage}/message/ses_1/a.json`, reply);
  write(`${storage}/message/ses_1/b.json`, { id: 'm0', role: 'user', time: time(2) });
  // Parses to an empty record without an id, so convert passes over it and the other messages
  // still arrive. The cast only gets a bare string past the type of write.
  write(`${storage}/message/ses_1/c.json`, '{ broken' as never);
  write(`${storage}/part/m0/1.json`, { type: 'text', text: 'Run' });
  write(`${storage}/part/m0/2.json`, { type: 'text', text: 'context', synthetic: true });
  write(`${storage}/part/m0/3.json`, { type: 'text', text: 'them' });
  // A tool keeps the pictures that it has read in its part, so that may be long.
  write(`${storage}/part/m1/1.json`, {
    attachments: ['x'.repeat(1024 * 1024)],
    type: 'tool',
    tool: 'bash',
    callID: 'c',
    state: { status: 'error', input: { command: 'test' }, output: { exit: 1 } },
  });
  write(`${storage}/part/m1/2.json`, { type: 'text', text: 'They fail.' });
  expect(await importAll()).toEqual([
    {
      session: {
        id: 'import-opencode-ses_1',
        title: 'Tests',
        projectPath: '/work',
        mode: 'agent',
        createdAt: at(1),
        updatedAt: at(9),
      },
      said: [
        'user: Run\nthem',
        'assistant: They fail.',
        'bash({"command":"test"}) error: {"exit":1}',
      ],
      times: [at(2), at(3)],
    },
  ]);
});

/**
 * The newer form wraps each entry in an envelope with a time; the older one has the bare payload
 * on the line, as says returns it.
 */
const item = (minute: number, payload: object) => ({
  type: 'response_item',
  timestamp: at(minute),
  payload,
});
const says = (role: string, text: string) => ({
  type: 'message',
  role,
  content: [{ type: 'input_text', text }],
});

// A user text that starts with the instructions heading or a tag is not taken as said by the user,
// so the title is "Count". The developer's message arrives as the assistant's, and the tool row
// has the time of its output, minute 6. Lines of the old form have no time, so they get that of
// the header.
it('brings the chats of one tool: JSONL by day, in its new form and its old one', async () => {
  const day = '.codex/sessions/2026/01/02';
  write(`${day}/new.jsonl`, [
    { type: 'session_meta', timestamp: at(0), payload: { id: 'n1', cwd: '/work' } },
    item(1, says('user', '# AGENTS.md instructions')),
    item(2, says('developer', 'Be brief.')),
    item(3, says('user', 'Count')),
    item(4, { type: 'function_call', call_id: 'c', name: 'shell', arguments: '{"n":1}' }),
    item(5, { type: 'reasoning' }),
    item(6, { type: 'function_call_output', call_id: 'c', output: 'one' }),
  ]);
  write(`${day}/old.jsonl`, [
    { id: 'o1', timestamp: at(0), cwd: null },
    says('user', 'Hello'),
    says('assistant', 'Hi'),
  ]);
  // Its only message is dropped, so there is no chat to list.
  write(`${day}/unsaid.jsonl`, [item(1, says('user', '<environment>'))]);
  const common = { mode: 'agent', createdAt: at(0) };
  expect(await importAll()).toEqual([
    {
      session: {
        ...common,
        id: 'import-codex-n1',
        title: 'Count',
        projectPath: '/work',
        updatedAt: at(6),
      },
      said: ['assistant: Be brief.', 'user: Count', 'shell({"n":1}) success: one'],
      times: [at(2), at(3), at(6)],
    },
    {
      session: { ...common, id: 'import-codex-o1', title: 'Hello', updatedAt: at(0) },
      said: ['user: Hello', 'assistant: Hi'],
      times: [at(0)],
    },
  ]);
});

// The name from the session_info entry goes before the first user text as the title. A call alone
// makes no row: it appears with its result, at minute 3, so minute 2 is missing from the times.
it('brings the chats of one tool: a header, then entries of many kinds', async () => {
  const entry = (minute: number, message: object) => ({
    type: 'message',
    timestamp: at(minute),
    message,
  });
  write('.wexa/agent/sessions/-work/1.jsonl', [
    { type: 'session', id: 'w1', cwd: '/work', timestamp: at(0) },
    entry(1, { role: 'user', content: 'Look' }),
    { type: 'session_info', name: 'A look' },
    entry(2, {
      role: 'assistant',
      provider: 'p',
      model: 'm',
      content: [{ type: 'toolCall', id: 'c', name: 'read', arguments: { path: 'a' } }],
    }),
    entry(3, { role: 'toolResult', toolCallId: 'c', content: 'gone', isError: true }),
  ]);
  write('.wexa/agent/sessions/-work/2.jsonl', [entry(1, { role: 'user', content: 'no header' })]);
  expect(await importAll()).toEqual([
    {
      session: {
        id: 'import-wexa-w1',
        title: 'A look',
        projectPath: '/work',
        mode: 'agent',
        createdAt: at(0),
        updatedAt: at(3),
      },
      said: ['user: Look', 'read({"path":"a"}) error: gone'],
      times: [at(1), at(3)],
    },
  ]);
});

// None of these ids passes safeId: they hold a separator or a colon, end in a dot, or are empty.
it('never follows an id out of its folder', async () => {
  const storage = '.local/share/opencode/storage';
  for (const [index, id] of ['../../secret', '..', 'a\\b', 'a/b', 'C:x', ''].entries()) {
    write(`${storage}/session/p/${index}.json`, { id, title: 'x' });
    write(`.codex/sessions/${index}.jsonl`, [
      { type: 'session_meta', payload: { id } },
      item(1, says('user', 'x')),
    ]);
    write(`.wexa/agent/sessions/p/${index}.jsonl`, [
      { type: 'session', id },
      { type: 'message', message: { role: 'user', content: 'x' } },
    ]);
  }
  // The id "../../secret" leads from the message folder, and from the part folder as well, to
  // exactly this file. If an id were used unchecked, its text would turn up among the messages.
  write('.local/share/opencode/secret/1.json', { type: 'text', text: 'secret' });
  write(`${storage}/session/p/good.json`, { id: 'good' });
  // The session's id is fine but that of its message is not. So the chat is listed, as it has a
  // message file, and arrives with no messages.
  write(`${storage}/message/good/1.json`, { id: '../../secret', role: 'user' });
  const found = await importAll();
  // A header without an id leaves the chat its file's name.
  expect(Object.fromEntries(found.map(({ session, said }) => [session.id, said]))).toEqual({
    'import-opencode-good': [],
    'import-codex-5': ['user: x'],
  });
});

// About 2 MB of filler stand before the first user text and 4 MB after it. The title must be found
// beyond the first piece of 1 MiB, and updatedAt comes from the very last line. The messages in
// between are not counted, so messageCount is null.
it('looks only at the ends of a long file, and at as much as it needs for a title', async () => {
  const filler = item(1, { type: 'reasoning', text: 'x'.repeat(100_000) });
  const header = { type: 'session_meta', timestamp: at(0), payload: { id: 'long' } };
  const lines = [
    header,
    ...Array(20).fill(filler),
    item(2, says('user', 'Late')),
    ...Array(40).fill(filler),
  ];
  write('.codex/sessions/a.jsonl', [...lines, item(7, { type: 'reasoning' })]);
  const { sessions } = await setUp().scan();
  expect(sessions).toMatchObject([
    { externalId: 'long', title: 'Late', messageCount: null, createdAt: at(0), updatedAt: at(7) },
  ]);
});

// The number in truncated is how many chats are shown, 250, not the one that was left out.
it.each([
  [250, undefined],
  [251, { codex: 250 }],
])('of %s chats it shows the newest', async (count, truncated) => {
  for (let index = 0; index < count; index += 1) {
    const name = String(index).padStart(3, '0');
    write(`.codex/sessions/${name}.jsonl`, [item(1, says('user', name))]);
  }
  const answer = await setUp().scan();
  expect([answer.sessions.length, answer.truncated]).toEqual([250, truncated]);
  // Every chat has the same time inside, and 000 was written first; it is the one to go when there
  // are 251.
  expect(answer.sessions.some(({ title }) => title === '000')).toBe(count === 250);
});

it('imports what the latest scan has shown, once', async () => {
  write('.codex/sessions/a.jsonl', [
    item(1, says('user', 'x')),
    item(2, { type: 'message', role: 'user' }),
  ]);
  const { scan, run, host, imported, app } = setUp();
  const selection = [{ source: 'codex', externalId: 'a' }];
  // Before any scan the selection is unknown, which counts as failed and does not reject.
  expect(await run(host, selection)).toMatchObject({ imported: 0, skipped: 0, failed: 1 });
  const { sessions } = await scan();
  expect(JSON.stringify(sessions)).not.toContain(home);
  // The same chat twice gives one imported and one skipped; null and the selection without an id
  // are the two that failed.
  const chosen = [...selection, ...selection, null, { source: 'codex' }];
  expect(await run(host, chosen)).toMatchObject({ imported: 1, skipped: 1, failed: 2 });
  expect(imported.size).toBe(1);

  // The scan still knows the chat, but its file is gone, so the stat in take rejects. That is
  // counted and logged, and run still answers.
  rmSync(join(home, '.codex'), { recursive: true });
  expect(await run(host, selection)).toMatchObject({ imported: 0, skipped: 0, failed: 1 });
  expect(app).toHaveBeenCalledWith('session', 'warn', 'session import failed', {
    data: expect.objectContaining({ source: 'codex', externalId: 'a' }),
  });
});

it('lists a chat once of which a folder holds a copy, and takes the newer one', async () => {
  // Both files give the id "a" in their header, so they are one chat whatever their names. The
  // later item makes "new" the one to keep.
  for (const [file, minute] of [
    ['old', 1],
    ['new', 2],
  ] as const) {
    write(`.codex/sessions/${file}.jsonl`, [
      { type: 'session_meta', payload: { id: 'a', timestamp: at(0) } },
      item(minute, says('user', file)),
    ]);
  }
  const { scan, run, host, imported } = setUp();
  const { sessions } = await scan();
  expect(sessions).toHaveLength(1);
  await run(host, sessions);
  expect([...imported.values()][0]?.messages).toMatchObject([{ content: 'new' }]);
});

// The first is no date at all. The second is a valid one in the year 55840, beyond the latest time
// that toIso accepts.
it.each(['noon', '+055840-01-01T00:00:00.000Z'])(
  'notes that %s is no time, and takes the next best',
  async (time) => {
    write('.codex/sessions/a.jsonl', [
      { type: 'session_meta', payload: { id: 'a', timestamp: time } },
      { ...item(1, says('user', 'x')), timestamp: at(3) },
    ]);
    const { scan, app } = setUp();
    const { sessions } = await scan();
    // Without a session the empty text parses to NaN, which is greater than nothing, so the check
    // fails then, too.
    expect(Date.parse(sessions[0]?.createdAt ?? '')).toBeGreaterThan(Date.now() - 60_000);
    // "provided" means that the importer had handed toIso a fallback. The bad value may be noted
    // only once in a scan.
    expect(app).toHaveBeenCalledExactlyOnceWith(
      'persistence',
      'warn',
      'session import timestamp invalid',
      {
        event: 'session.import.invalid_timestamp',
        data: { fallback: 'provided', value: time },
      },
    );
  },
);
