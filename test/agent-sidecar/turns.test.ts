/*
 * Runs whole turns of one sidecar against a scripted model. A test usually gives its tools
 * handlers, queues the model's replies, prompts, waits for the turn to end, and then looks at the
 * requests the model got and the events the sidecar sent. Handlers and replies have to be in place
 * before the prompt, since the turn uses them up as it runs. Where a restart matters, the session
 * is disposed of and the host's answer to `session.context` supplies the transcript from which the
 * next prompt builds its context.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { endedToolRow } from '#shared/chat';
import type { SidecarParams } from '#shared/sidecar';
import { factsOf, toolNames } from '#shared/tools';
import { callsTools, piece, refuses, says, send, thought, usage } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
// The tests share one sidecar, yet count requests from index 0 and expect only their own events.
// That holds only because of this reset.
beforeEach(() => sidecar.reset());

/**
 * The default is worked out at each call, so `roles()` means the latest request at that moment.
 * Without any request it gives undefined, which fails a comparison with a list.
 */
const roles = (call = sidecar.model.calls.at(-1)) => call?.body.messages.map(({ role }) => role);

it('tells the model of every tool that there is', async () => {
  // Handlers are given only to the tools that run in the host core. The prompt names the desktop
  // tools and brings a project, a skill and a subagent along, and with these the model must be
  // told of the full list.
  const ofHostCore = toolNames.filter((name) => factsOf(name).runsIn === 'host-core');
  sidecar.tools(Object.fromEntries(ofHostCore.map((name) => [name, () => ''])));
  sidecar.model.script(says('Hello'));
  const described = { name: 'one', description: 'One' };
  await sidecar.prompt('Hi', {
    projectPath: '/tmp',
    desktopTools: toolNames,
    pluginSkills: [{ id: 'one', ...described }],
    subagents: [{ ...described, prompt: 'One' }],
  });
  await sidecar.ended();
  const told = sidecar.model.calls[0]?.body.tools?.map((tool) => tool.function.name);
  // Sorting leaves the order open but not the number: a tool that is told twice fails here just as
  // a missing one does.
  expect(told?.toSorted()).toEqual(toolNames.toSorted());
});

it('streams a reply, runs the tools it calls, and ends once', async () => {
  sidecar.tools({
    Read: () => ({ ok: true, isError: false, content: 'one\ntwo', details: { path: 'a.txt' } }),
  });
  sidecar.model.script(
    callsTools({ name: 'Read', args: { path: 'a.txt' } }),
    says('Two', ' lines.'),
  );
  await sidecar.prompt('How many lines has a.txt?');

  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('tool_end')).toMatchObject([
    { result: { content: [{ type: 'text', text: 'one\ntwo' }], details: { path: 'a.txt' } } },
  ]);
  // The two pieces of the scripted reply, "Two" and " lines.", have to arrive joined in one
  // message. The total of 15 is the 10 tokens in and the 5 out.
  expect(sidecar.all('message_end').at(-1)?.message).toMatchObject({
    role: 'assistant',
    status: 'complete',
    content: 'Two lines.',
    providerId: 'p',
    modelId: 'main-model',
    usage: { inputTokens: 10, outputTokens: 5, totalTokens: 15 },
  });
  // The last request is the one made after the tool ran, so the reply with the call and then its
  // result stand behind the question.
  expect(roles()).toEqual(['system', 'user', 'assistant', 'tool']);
  expect(sidecar.events.every(({ turnId }) => turnId === 'turn-1')).toBe(true);
  // Only event types with "agent" in them are kept, so a second start or end would lengthen the
  // list and fail.
  expect(
    sidecar.events.map(({ event }) => event.type).filter((type) => /agent/.test(type)),
  ).toEqual(['agent_start', 'agent_end']);
});

it('shows the model the pictures that its calls read, also after a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'scratch-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Both prompts get the same directory, before and after the session is disposed of. It lies
  // inside `folder` and so goes away with it.
  const launch = { scratchDir: join(folder, 's') };
  // The path behind the signature gives each picture bytes of its own, so that the two can be told
  // apart. In latin1 `\x89` stays one byte; UTF-8 would make two of it.
  const picture = (path: unknown) => Buffer.from(`\x89PNG\r\n\x1a\n${path}`, 'latin1');
  // Turns the order of the results round: the call for "a" waits until "b" is being read. The
  // pictures must still be shown in the order of the calls. If the calls ran one after the other,
  // "a" would wait for ever.
  let laterIsRead = () => {};
  const later = new Promise<void>((resolve) => {
    laterIsRead = resolve;
  });
  sidecar.tools({
    async Read({ path }, { supportsVision }) {
      if (path === 'b') laterIsRead();
      else await later;
      const pictures = [{ mimeType: 'image/png', data: picture(path).toString('base64') }];
      // A picture is handed out only when the call says that the model can see. Otherwise the
      // result is a mere text, and the checks for images below fail.
      return supportsVision ? { ok: true, isError: false, content: path, pictures } : 'blind';
    },
  });
  const calls = ['a', 'b'].map((path) => ({ name: 'Read', args: { path } }));
  // The third reply is meant for the prompt after the restart.
  sidecar.model.script(callsTools(...calls), says('A cat.'), says('Still a cat.'));
  await sidecar.prompt('What is on them?', launch);
  await sidecar.ended();
  // The pictures do not travel in the tool messages: one user message behind both results holds
  // them.
  expect(roles()).toEqual(['system', 'user', 'assistant', 'tool', 'tool', 'user']);
  const shown = sidecar.model.calls.at(-1)?.body.messages.at(-1);
  const image = (path: string) => ({
    image_url: { url: `data:image/png;base64,${picture(path).toString('base64')}` },
  });
  expect(shown?.content).toMatchObject([{ type: 'text' }, image('a'), image('b')]);
  const results = sidecar.all('tool_end');
  // The events must not carry the picture's data. The 8 bytes of the signature and the letter "a"
  // make 9 bytes, which are exactly 12 characters of base64, so the slice is the whole picture.
  expect(JSON.stringify(results)).not.toContain(picture('a').toString('base64').slice(0, 12));

  // Makes transcript rows out of the events. Start and end are matched by the id of the call, not
  // by position, since "b" may end before "a". The results hold no picture data, so neither do the
  // rows.
  const rows = sidecar.all('tool_start').map(({ toolCallId: id, toolName, args: toolArgs }) => {
    const toolResult = results.find(({ toolCallId }) => toolCallId === id)?.result;
    return { id, role: 'tool', content: '', toolName, toolArgs, toolResult };
  });
  sidecar.host['session.context'] = () => ({ messages: rows });
  // With the session gone, the next prompt has to take its context from the handler above.
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  await sidecar.prompt('And now?', launch);
  await sidecar.ended();
  // The same message must turn up again, with the same text and both pictures in order, although
  // the rows did not contain them.
  expect(sidecar.model.calls.at(-1)?.body.messages).toContainEqual(shown);
});

it('goes on without a picture that the service refuses', async () => {
  const pictures = [{ mimeType: 'image/png', data: 'YnJva2Vu' }];
  sidecar.tools({ Read: () => ({ ok: true, isError: false, content: 'A picture.', pictures }) });
  sidecar.model.script(
    callsTools({ name: 'Read', args: { path: 'a.png' } }),
    refuses(400, { message: 'Invalid image' }),
    says('I cannot see it.'),
  );
  await sidecar.prompt('What is on a.png?');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  // One entry for each request: the first comes before the picture is read, the second carries it
  // and is refused, and the third has to do without it, all within one turn.
  const sent = sidecar.model.calls.map(({ body }) => JSON.stringify(body).includes('YnJva2Vu'));
  expect(sent).toEqual([false, true, false]);
});

it('leaves a picture of the user out for good when the service refuses it, and says so', async () => {
  const picture = {
    kind: 'image' as const,
    mimeType: 'image/png',
    data: 'YnJva2Vu',
    path: 'a',
    name: 'a',
    size: 6,
  };
  const refused = refuses(400, { message: 'Invalid image' });
  // Looks at the latest request only, so it tells whether the picture is still sent now, not
  // whether it ever was.
  const sees = () => JSON.stringify(sidecar.model.calls.at(-1)?.body).includes('YnJva2Vu');
  // Each look is a turn with an id of its own, and `ended(turnId)` waits for just that one. The id
  // is spread in after the launch parameters so that it wins over one from there.
  const look = async (turnId: string) => {
    const asked = { content: 'Look', attachments: [picture], turnId, userMessageId: turnId };
    await sidecar.call('agent.prompt', { ...sidecar.launch(), ...asked });
    return await sidecar.ended(turnId);
  };
  // Another fault of the request says nothing about its pictures.
  sidecar.model.script(refused, refuses(400, { message: 'Invalid temperature' }));
  // The first refusal names the image, but the next one names the temperature. The turn therefore
  // ends with the provider's error instead of going on without the picture.
  expect(await look('wrong')).toMatchObject({ type: 'error', error: { code: 'PROVIDER_ERROR' } });
  sidecar.model.script(refused, says('I cannot see it.'), says('Yes.'));
  expect(await look('refused')).toEqual({ type: 'agent_end' });
  // The first message is the one that the failed turn left behind, so it is skipped. In the second
  // turn the notice of the refusal comes ahead of the reply.
  const [, notice, reply] = sidecar.all('message_end').map(({ message }) => message);
  expect(notice?.error).toEqual({ code: 'PICTURES_REFUSED', message: 'Invalid image' });
  expect(reply?.content).toBe('I cannot see it.');
  await sidecar.prompt('And now?');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  // This prompt brings no picture itself, so one found here would have come from the history.
  expect(sees()).toBe(false);
});

it('runs harmless calls together, and the others one after the other', async () => {
  const log: string[] = [];
  // Both reads must have begun before either may finish: the first waits until the second has
  // raised the count to 2. Run one after the other, they would never get past this point.
  let readers = 0;
  let everyoneReads = () => {};
  const together = new Promise<void>((resolve) => {
    everyoneReads = resolve;
  });
  sidecar.tools({
    async Read() {
      readers += 1;
      if (readers === 2) everyoneReads();
      await together;
      log.push('read');
    },
    async Edit({ path }) {
      log.push(`edit ${path}`);
      // Gives other work a chance to run between the two entries. If the edits overlapped, "edit
      // b" would come before "edited a" in the log.
      await new Promise(setImmediate);
      log.push(`edited ${path}`);
    },
  });
  sidecar.model.script(
    callsTools(
      { name: 'Read' },
      { name: 'Read' },
      { name: 'Edit', args: { path: 'a' } },
      { name: 'Edit', args: { path: 'b' } },
    ),
    says('Done.'),
  );
  await sidecar.prompt('Go');
  await sidecar.ended();
  expect(log).toEqual(['read', 'read', 'edit a', 'edited a', 'edit b', 'edited b']);
  // Only tool messages have a `tool_call_id`; for the others the empty list drops out. Two of the
  // calls are exactly alike, so four different ids show that the id does not depend on the name
  // and arguments alone.
  const ids = sidecar.model.calls[1]?.body.messages.flatMap(
    ({ tool_call_id }) => tool_call_id ?? [],
  );
  expect(new Set(ids).size).toBe(4);
});

it('takes many calls at once', async () => {
  sidecar.tools({ Read: () => 'x' });
  sidecar.model.script(
    callsTools(...Array.from({ length: 30 }, () => ({ name: 'Read' }))),
    says('x'),
  );
  await sidecar.prompt('Read everything');
  await sidecar.ended();
  // All 30 calls stand in a single reply, and none may be lost or reported twice.
  expect(sidecar.all('tool_end')).toHaveLength(30);
});

it('sends thinking apart from text, and shows it to the model until the turn is over', async () => {
  sidecar.tools({ Read: () => 'x' });
  // Writes two pieces of thinking and then lets `callsTools` go on with the same response, so
  // thinking and call belong to one reply.
  const think = (response: Parameters<typeof send>[0]) => {
    send(response, thought('Let me'), thought(' look.'));
    return callsTools({ name: 'Read' })(response, sidecar.model.calls[0] as never);
  };
  sidecar.model.script(think, says('It is x.'), says('Bye.'));
  await sidecar.prompt('What is it?');
  await sidecar.ended();
  expect(sidecar.all('message_end')[0]?.message).toMatchObject({
    content: '',
    thinking: 'Let me look.',
  });
  await sidecar.prompt('Thanks');
  await sidecar.ended();
  const thoughts = sidecar.model.calls.map(({ body }) =>
    body.messages.map(({ reasoning_content }) => reasoning_content).filter(Boolean),
  );
  // One list for each request. The first has no thinking yet, the second belongs to the same turn
  // and gets it back, joined from its two pieces, and the third opens a new turn, where it is
  // gone.
  expect(thoughts).toEqual([[], ['Let me look.'], []]);
});

// Arguments given as a string are meant to reach the sidecar as they stand. `\\d` in the source is
// `\d` in the arguments, an escape that JSON does not know; in the next case a valid object is
// followed by a stray bracket. The expected text repeats the arguments, so the model can see what
// it wrote.
it.each([
  {
    name: 'a tool that does not exist',
    call: { name: 'Fly' },
    text: 'There is no tool "Fly"',
    code: 'TOOL_NOT_FOUND',
  },
  {
    name: 'arguments that are no JSON',
    call: { name: 'Read', args: '{"pattern": "\\d"}' },
    text: 'Bad escaped character, near {"pattern": "\\d"}',
    code: 'INVALID_ARGUMENT',
  },
  {
    name: 'arguments with something behind them',
    call: { name: 'Read', args: '{"path": "a"}]' },
    text: 'character after JSON, near {"path": "a"}]',
    code: 'INVALID_ARGUMENT',
  },
  {
    name: 'a tool that fails',
    call: { name: 'Read', args: { path: 'gone' } },
    text: 'No such file',
    code: 'NOT_FOUND',
  },
])('tells the model of $name, and goes on', async ({ call, text, code }) => {
  // Read fails whenever it runs, with a code of its own. A case that expects INVALID_ARGUMENT
  // would see NOT_FOUND instead if the broken call got as far as this handler.
  sidecar.tools({
    Read: () => ({ ok: false, isError: true, content: 'No such file', errorCode: 'NOT_FOUND' }),
  });
  sidecar.model.script(callsTools(call), says('Sorry.'));
  await sidecar.prompt('Go');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('tool_end')).toMatchObject([{ isError: true, result: { errorCode: code } }]);
  const [, next] = sidecar.model.calls;
  expect(next?.body.messages.at(-1)?.content).toContain(text);
  // A service refuses arguments that are no JSON, also in what it is told of the past.
  const [made] = next?.body.messages.flatMap(({ tool_calls = [] }) => tool_calls) ?? [];
  // A missing call becomes the empty string, which is no JSON either. The check therefore fails,
  // rather than passes, when the request holds no call at all.
  expect(() => JSON.parse(made?.function.arguments ?? '')).not.toThrow();
});

describe('a change that fails', () => {
  // Without an argument this is the same call each time; another `search` makes it a different
  // change to the same file.
  const edit = (search = 'x') => ({ name: 'Edit', args: { path: 'a.ts', search } });
  const read = { name: 'Read', args: { path: 'a.ts' } };
  beforeEach(() => {
    const noMatch = () => ({ ok: false, isError: true, content: 'No match' });
    sidecar.tools({ Edit: noMatch, Read: () => 'y' });
  });

  // Three failures are too many only when the same change fails in three separate replies without
  // a read in between. Each case misses one of these conditions. In the last one the edit fails
  // twice, the file is read, and the next failure does not count as the third.
  it.each([
    ['in one reply', [callsTools(edit(), edit(), edit())]],
    ['each time in another way', ['a', 'b', 'c'].map((search) => callsTools(edit(search)))],
    [
      'after the file was read again',
      [callsTools(edit()), callsTools(edit()), callsTools(read), callsTools(edit())],
    ],
  ])('three times %s leaves the turn alone', async (_, replies) => {
    // The last reply is reached only if the turn goes on after the third failure.
    sidecar.model.script(...replies, says('I give up.'));
    await sidecar.prompt('Go');
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  });

  it('in three replies ends the turn', async () => {
    sidecar.model.script(
      callsTools(edit()),
      callsTools(edit()),
      callsTools(edit()),
      says('Never said'),
    );
    await sidecar.prompt('Go');
    expect(await sidecar.ended()).toMatchObject({
      type: 'error',
      error: { code: 'MUTATION_RETRY_BUDGET_EXHAUSTED' },
    });
    expect(sidecar.all('message_end').at(-1)?.message).toMatchObject({
      status: 'error',
      error: { code: 'MUTATION_RETRY_BUDGET_EXHAUSTED' },
    });
    // The fourth reply stays unused: the turn ends right after the third failure, without asking
    // the model again.
    expect(sidecar.model.calls).toHaveLength(3);
  });
});

it('shows what a command has put out while it runs', async () => {
  sidecar.tools({
    async Bash(_, { toolCallId }) {
      // The notification carries the id of the running call, which ties the output to it. It is
      // wrapped twice: the outer method is `host.notification`, and the inner one says that it is
      // about output.
      const params = { sessionId: 's', toolCallId, details: { stdout: 'half' } };
      const notification = {
        method: 'host.notification',
        params: { method: 'tools.output', params },
      };
      sidecar.write(JSON.stringify({ jsonrpc: '2.0', ...notification }));
      // The tool returns only after the sidecar has passed the output on. Without this wait the
      // result could overtake it, and the test would no longer show that the update comes while
      // the command runs.
      await sidecar.next('tool_update');
      return 'half and half';
    },
  });
  sidecar.model.script(callsTools({ name: 'Bash' }), says('Done.'));
  await sidecar.prompt('Go');
  await sidecar.ended();
  expect(sidecar.all('tool_update')).toMatchObject([
    { partialResult: { details: { stdout: 'half' } } },
  ]);
});

it('goes on where the longest length cut a reply off', async () => {
  // Written by hand because the reply has to finish with the reason `length`. Such a reply must
  // also end the response itself.
  sidecar.model.script((response) => {
    send(
      response,
      piece('One, '),
      { choices: [{ delta: {}, finish_reason: 'length' }] },
      usage(1, 1),
    );
    response.end();
  }, says('two.'));
  await sidecar.prompt('Count');
  await sidecar.ended();
  // The rest becomes a message of its own and is not joined to the part that was cut off.
  expect(sidecar.all('message_end').map(({ message }) => message.content)).toEqual([
    'One, ',
    'two.',
  ]);

  // The model reads the same after a restart.
  const { messages: before = [] } = sidecar.model.calls[1]?.body ?? {};
  // Taken before the session is disposed of, as the transcript that the host then gives back.
  const messages = sidecar.rows();
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  sidecar.host['session.context'] = () => ({ messages });
  sidecar.model.script(says('Three.'));
  await sidecar.prompt('Go on');
  await sidecar.ended();
  const [, ...after] = sidecar.model.calls[2]?.body.messages ?? [];
  // Compares the reply that was cut off and the message after it. `before` loses its system
  // message and the prompt "Count"; `after` has lost only its system message, because the rows are
  // taken to begin with the first reply.
  expect(after.slice(0, 2)).toEqual(before.slice(2));
});

it('answers an empty reply with a second chance, and a second one with an error', async () => {
  sidecar.model.script(says(), says('There you are.'));
  await sidecar.prompt('Go');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  // This time nothing comes between the two empty replies of the turn, so the second one ends it.
  sidecar.model.script(says(), says());
  await sidecar.prompt('Go');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'EMPTY_MODEL_RESPONSE' } });
});

it('brings the instructions of a folder along once, and again when a summary has replaced them', async () => {
  const entry = (source: string) => ({ source, content: `Rules of ${source}` });
  sidecar.tools({ Read: () => 'x' });
  // The host names both files each time, and it is up to the sidecar to leave out what the model
  // has already been told.
  sidecar.host['project.instructions.resolve'] = () => ({
    entries: [entry('AGENTS.md'), entry('docs/AGENTS.md')],
  });
  const read = callsTools({ name: 'Read', args: { path: 'docs/a.md' } });
  // Each of the two turns takes two of these replies: the call, then the closing words.
  sidecar.model.script(read, says('Read.'), read, says('Read again.'));
  const project = {
    projectPath: '/tmp',
    projectInstructions: { entries: [entry('AGENTS.md')] },
  };
  for (const words of ['Read it', 'Once more']) {
    await sidecar.prompt(words, project);
    await sidecar.ended();
  }
  const [system, ...rest] = sidecar.model.calls.at(-1)?.body.messages ?? [];
  expect(system?.content).toContain('Rules of AGENTS.md');
  const results = rest.filter(({ role }) => role === 'tool').map(({ content }) => content);
  // Only the first read brings the rules of `docs` along. Those of the top folder came with the
  // prompt and stand in the system message, so they must not be repeated in a result.
  expect(results).toEqual([
    expect.stringMatching(/^x\s+For files in this folder:\s+.*\s+Rules of docs/),
    'x',
  ]);
  expect(results[0]).not.toContain('Rules of AGENTS.md');

  // The compaction takes the first of these replies as its summary; the other two are for the
  // prompt after it.
  sidecar.model.script(says('They read.'), read, says('And again.'));
  await sidecar.call('agent.compact', sidecar.launch(project));
  await sidecar.prompt('Read it', project);
  await sidecar.ended();
  // The last message of the last request is the result of the read, as that request is made right
  // after the tool has run.
  const result = () => sidecar.model.calls.at(-1)?.body.messages.at(-1)?.content;
  expect(result()).toContain('Rules of docs');

  // The rows are made from the tool results of the events, so they still contain the rules of
  // `docs`. That is why the read after the restart gives a bare "x".
  const messages = sidecar.events.flatMap(({ event, ts }) =>
    event.type === 'tool_end' ? [endedToolRow(event, ts, undefined)] : [],
  );
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  sidecar.host['session.context'] = () => ({ messages });
  sidecar.model.script(read, says('After a restart.'));
  await sidecar.prompt('Read it', project);
  await sidecar.ended();
  expect(result()).toBe('x');
});

it('lets a command run as long as the model asks, also when it writes the number as a text', async () => {
  sidecar.tools({ Bash: () => 'built' });
  sidecar.model.script(
    callsTools({ name: 'Bash', args: { command: 'make', timeoutMs: '600000' } }),
    says('Built.'),
  );
  await sidecar.prompt('Build');
  await sidecar.ended();
  const call = sidecar.asked.find(({ method }) => method === 'tools.execute');
  // The model wrote a text, but the host must be asked with a number; `toBe` would not accept
  // "600000".
  expect(call?.params.timeoutMs).toBe(600_000);
});

it('tells the model when a prompt comes from another session', async () => {
  sidecar.model.script(says('Will do.'));
  const sessionMessage = {
    messageId: 'm',
    sourceSessionId: 'other',
    sourceTitle: 'Planning',
    targetSessionId: 's',
    kind: 'task',
  };
  await sidecar.call('agent.prompt', {
    ...sidecar.launch(),
    sessionMessage,
    content: 'Build it',
    attachments: [],
    turnId: 'turn-x',
    userMessageId: 'u',
  });
  await sidecar.ended('turn-x');
  // The pattern is bound to the end, so the prompt itself comes last, behind a note in brackets
  // that names the title and the id of the session it came from.
  expect(sidecar.model.calls[0]?.body.messages.at(-1)?.content).toMatch(
    /another session, "Planning" \(other\), not from the user\]\s+Build it$/,
  );
});

it('reads the context again from the transcript after a restart', async () => {
  // The space in the name is deliberate: the path is later expected in quotes.
  const attachmentsDir = mkdtempSync(join(tmpdir(), 'stored pictures-'));
  onTestFinished(() => rmSync(attachmentsDir, { recursive: true }));
  const hash = 'ab'.repeat(32);
  writeFileSync(join(attachmentsDir, hash), 'picture');
  const attachments = [{ kind: 'image', name: 'a.png', ref: `attachments/${hash}` }];
  const row = { createdAt: '2026-01-01T00:00:00Z', status: 'complete' };
  const result = { content: [{ type: 'text', text: 'two lines' }] };
  // The summary stands for what came before these rows. The tool row has no call beside it, only
  // an empty assistant row, so the call has to be made up from `toolName`. The last row is the
  // prompt that is being asked, and the request must hold it only once.
  sidecar.host['session.context'] = () => ({
    messages: [
      { ...row, id: 'u1', role: 'user', content: 'Count', attachments },
      { ...row, id: 'a1', role: 'assistant', content: '' },
      { ...row, id: 't1', role: 'tool', content: '', toolName: 'Read', toolResult: result },
      { ...row, id: 'a2', role: 'assistant', content: 'Two.' },
      { ...row, id: 'user-1', role: 'user', content: 'And now?' },
    ],
    compaction: { id: 'c', throughMessageId: 'a0', summary: 'They greeted.' },
  });
  sidecar.model.script(says('Two still.'));
  await sidecar.prompt('And now?', { attachmentsDir });
  await sidecar.ended();
  const [, ...messages] = sidecar.model.calls[0]?.body.messages ?? [];
  // The id is made by the sidecar and not known here. What counts is that the assistant's call and
  // the tool message share it.
  const { tool_call_id: id } = messages.find(({ role }) => role === 'tool') ?? {};
  // The row holds just a reference to the picture, so the data in the request must have been read
  // from the file in `attachmentsDir`.
  expect(messages).toMatchObject([
    { role: 'user', content: expect.stringContaining('They greeted.') },
    {
      content: [
        { type: 'text', text: `Count\n@"${attachmentsDir}/${hash}"` },
        { image_url: { url: 'data:image/png;base64,cGljdHVyZQ==' } },
      ],
    },
    { role: 'assistant', tool_calls: [{ id, function: { name: 'Read' } }] },
    { role: 'tool', tool_call_id: id, content: 'two lines' },
    { role: 'assistant', content: 'Two.' },
    { role: 'user', content: 'And now?' },
  ]);
});

it('shows pictures to the models that can see, whichever was asked first', async () => {
  const attachmentsDir = mkdtempSync(join(tmpdir(), 'stored-'));
  onTestFinished(() => rmSync(attachmentsDir, { recursive: true }));
  const hash = 'cd'.repeat(32);
  writeFileSync(join(attachmentsDir, hash), 'picture');
  const attachments = [{ kind: 'image', name: 'a.png', ref: `attachments/${hash}` }];
  const row = { id: 'user-1', role: 'user', content: 'Look', status: 'complete', attachments };
  const seeing = { attachmentsDir };
  const blind = {
    attachmentsDir,
    provider: { ...sidecar.launch().provider, supportsVision: false },
  };
  // Uses one scripted reply per call and tells whether the request it led to contained the
  // picture.
  const ask = async (launch: Partial<SidecarParams>) => {
    sidecar.model.script(says('Yes.'));
    await sidecar.prompt('Look', launch);
    await sidecar.ended();
    return JSON.stringify(sidecar.model.calls.at(-1)?.body).includes('cGljdHVyZQ==');
  };
  // The session is not disposed of between these prompts. Asking blind, seeing and blind again
  // shows that neither answer sticks when the model changes.
  expect(await ask(blind)).toBe(false);
  sidecar.host['session.context'] = () => ({ messages: [row] });
  expect(await ask(seeing)).toBe(true);
  expect(await ask(blind)).toBe(false);
});

it('asks for no longer replies than the user wants', async () => {
  const { provider } = sidecar.launch();
  const modelConfig = {
    id: 'm',
    name: 'M',
    contextWindow: 9_000,
    maxTokens: 700,
    reasoning: false,
    input: [],
  };
  // Both rounds have the same limit of 700. Only when the user is named as its source may it
  // appear in the request; otherwise `max_tokens` is left out.
  for (const source of [{}, { maxTokensSource: 'user' as const }]) {
    sidecar.model.script(says('Yes.'));
    await sidecar.prompt('Go', {
      provider: { ...provider, modelConfig: { ...modelConfig, ...source } },
    });
    await sidecar.ended();
  }
  expect(sidecar.model.calls.map(({ body }) => body.max_tokens)).toEqual([undefined, 700]);
});
