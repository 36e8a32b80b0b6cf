/*
 * Drives a sidecar against a scripted model to see when and how it shortens a conversation that
 * outgrows the context window. Scripted answers are used up in order, and a request for a summary
 * takes its answer from the same list as the turn does, so the position of an answer decides what
 * it is for. The tests then compare the requests that the model received with the compaction
 * events and with what was sent to the host for storage.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { PlanExecution } from '#shared/chat';
import type { SidecarParams } from '#shared/sidecar';
import { callsTools, refuses, says, send } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
// One sidecar serves the whole file, while the tests count calls and events from the beginning, so
// they depend on this reset.
beforeEach(() => sidecar.reset());

const overflow = refuses(400, { message: 'too long', code: 'context_length_exceeded' });

/** A model that takes 10,000 tokens: some 38 KB of text. */
const small = (): Partial<SidecarParams> => ({
  provider: {
    ...sidecar.launch().provider,
    modelConfig: {
      id: 'm',
      name: 'M',
      contextWindow: 10_000,
      maxTokens: 1_000,
      reasoning: false,
      input: ['text'],
    },
  },
});
const said = (content: unknown) => String(content);
/**
 * Looks at the latest request only; content that is null comes out as the text 'null'.
 */
const lastMessages = () =>
  sidecar.model.calls.at(-1)?.body.messages.map(({ content }) => said(content));

it('replaces the beginning by a summary before the window is full', async () => {
  // 'word ' has five letters, so the files give 22,500 and 10,000. Together that is still below
  // the 38 KB of the window, so the threshold sets off the summary and not a refusal by the model.
  sidecar.tools({ Read: ({ path }) => 'word '.repeat(path === 'long.txt' ? 4_500 : 2_000) });
  // The third answer goes to the request for a summary, which comes between the second tool result
  // and the final reply.
  sidecar.model.script(
    callsTools({ name: 'Read', args: { path: 'long.txt' } }),
    callsTools({ name: 'Read', args: { path: 'short.txt' } }),
    says('## What the user wants\nThe gist of long.txt.'),
    says('Words, mostly.'),
  );
  await sidecar.prompt('Sum up long.txt', small());
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });

  const [, , summary] = sidecar.model.calls;
  expect(summary?.body.tools).toBeUndefined();
  // The request for the summary is itself kept small: it carries less than half of the 22,500
  // letters that it is about.
  expect(said(summary?.body.messages.at(-1)?.content).length).toBeLessThan(10_000);
  // What remains is the system prompt, the summary with the user's words, the call for short.txt
  // and its result.
  expect(lastMessages()).toHaveLength(4);
  expect(lastMessages()?.[1]).toMatch(
    /The gist of long\.txt[\s\S]*word for word\nSum up long\.txt/,
  );

  // The first tool result, that of long.txt, is the last row that the summary covers; the mark has
  // to name it so that later rows are kept.
  const throughMessageId = sidecar.all('tool_end')[0]?.toolCallId;
  const stored = sidecar.asked.find(({ method }) => method === 'session.appendCompaction');
  expect(stored?.params).toMatchObject({
    sessionId: 's',
    compaction: { throughMessageId, details: { generation: 1 } },
  });
  const compactions = sidecar.all('compaction_end');
  expect(compactions).toMatchObject([
    { reason: 'threshold', ok: true, mark: { throughMessageId, generation: 1, summarized: true } },
  ]);
  // 22,500 letters went, two lines came, and 10,000 letters are still there.
  const { contextTokens = 0, freedTokens = 0 } = compactions[0]?.mark ?? {};
  // At four letters a token, 22,500 letters are 5,625 tokens and 10,000 are 2,500, so both bounds
  // leave a little room.
  expect([contextTokens < 2_800, freedTokens > 5_000]).toEqual([true, true]);
});

it('leaves out the middle of what was asked for at once, and not all of it', async () => {
  const words = (name: string, count: number) => `${name} begins ${'- '.repeat(count)}${name} ends`;
  // Each long file has some 40,000 letters, more than the window holds by itself, while the short
  // one has about 1,000 and must come through untouched.
  sidecar.tools({ Read: ({ path }) => words(String(path), path === 'short' ? 500 : 20_000) });
  const calls = ['one', 'short', 'two'].map((path) => ({ name: 'Read', args: { path } }));
  sidecar.model.script(callsTools(...calls), says('Fine.'), says('Yes.'));
  await sidecar.prompt('Read them', small());
  await sidecar.ended();
  // Skips the system prompt, the user's message and the assistant's message with the three calls.
  const read = lastMessages()?.slice(3);
  expect(sidecar.all('compaction_end')).toEqual([]);
  expect(read).toEqual([
    expect.stringMatching(/^one begins .*too much at once.* one ends$/s),
    words('short', 500),
    expect.stringMatching(/^two begins .*too much at once.* two ends$/s),
  ]);

  // After a restart, it is the same text.
  const messages = sidecar.rows();
  // Disposing of the session makes the next prompt rebuild the conversation from the stored rows,
  // which were collected beforehand.
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  sidecar.host['session.context'] = () => ({ messages });
  await sidecar.prompt('And now?', small());
  await sidecar.ended();
  expect(lastMessages()).toEqual(expect.arrayContaining(read ?? []));
});

it('keeps what the model has not answered yet', async () => {
  // The name stands between two stretches of 10,000 letters, so it would be lost if the middle
  // were cut out.
  const log = (name: string) => `${'- '.repeat(5_000)}${name}${' -'.repeat(5_000)}`;
  sidecar.tools({ Read: ({ path }) => log(String(path)) });
  const files = ['a.log', 'b.log'].map((path) => ({ name: 'Read', args: { path } }));
  // The third and the fifth answer are summaries: one is made after the logs have been read, the
  // other when the long question arrives.
  sidecar.model.script(
    says(`A story. ${'word '.repeat(3_000)}`),
    callsTools(...files),
    says('They told a story.'),
    says('Both are boring.'),
    says('They read two logs.'),
    says('The needle is there.'),
  );
  const medium = small();
  // Changing the object is harmless to other tests, since small() builds a new configuration at
  // each call.
  Object.assign(medium.provider?.modelConfig ?? {}, { contextWindow: 16_200 });
  await sidecar.prompt('Tell me a story', medium);
  await sidecar.ended();
  await sidecar.prompt('Read both logs', medium);
  await sidecar.ended();
  // After the system prompt come the summary, the assistant's message whose calls have no text
  // (hence 'null'), and both logs with their middle intact.
  expect(lastMessages()?.slice(1)).toMatchObject([
    expect.stringContaining('They told a story.'),
    'null',
    expect.stringContaining('a.log'),
    expect.stringContaining('b.log'),
  ]);
  await sidecar.prompt(`What is in here? ${log('needle')}`, medium);
  await sidecar.ended();
  expect(lastMessages()?.at(-1)).toContain('needle');
});

it('knows its approved goal word for word after every summary', async () => {
  const checks = Array.from({ length: 80 }, (_, index) => `- Check ${index} passes.`).join('\n');
  const execution = { kind: 'goal', plan: checks, targetPermissionMode: 'auto' } as PlanExecution;
  sidecar.tools({ Bash: () => 'word '.repeat(7_000) });
  const work = callsTools({ name: 'Bash' });
  // 'Half.' and 'Nearly all.' are the summaries. The second is made from a conversation that
  // already begins with the first, where a goal that was merely paraphrased could get lost.
  sidecar.model.script(work, work, says('Half.'), work, says('Nearly all.'), says('Done.'));
  await sidecar.call('agent.executeApprovedPlan', {
    ...sidecar.launch(small()),
    turnId: 'goal',
    execution,
  });
  expect(await sidecar.ended('goal')).toEqual({ type: 'agent_end' });
  expect(sidecar.all('compaction_end')).toHaveLength(2);
  expect(lastMessages()?.[1]).toContain('Nearly all.');
  expect(lastMessages()?.[1]).toContain(`## The approved goal, word for word\n`);
  // Two pieces mean that the list of checks occurs exactly once: it is neither dropped nor
  // repeated by the second summary.
  expect(lastMessages()?.[1]?.split(checks)).toHaveLength(2);
});

it('makes room after an overflow and asks again, until there is none to make', async () => {
  sidecar.model.script(overflow, says('A summary.'), says('Yes.'));
  // Even rows are the user's and odd ones the assistant's, so Part 19 is the newest reply and has
  // to stand right before 'Go on'.
  sidecar.host['session.context'] = () => ({
    messages: Array.from({ length: 20 }, (_, index) => ({
      id: `m${index}`,
      role: index % 2 ? 'assistant' : 'user',
      content: `Part ${index} ${'of the story '.repeat(50)}`,
      status: 'complete',
    })),
  });
  await sidecar.prompt('Go on');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('compaction_end')).toMatchObject([{ reason: 'overflow', ok: true }]);
  const messages = lastMessages();
  expect(messages?.[1]).toContain('A summary.');
  expect(messages?.at(-2)).toContain('Part 19');

  // Each summary is followed by another overflow; after the second round the third refusal ends
  // the turn with an error.
  sidecar.model.script(overflow, says('Less.'), overflow, says('Still less.'), overflow);
  await sidecar.prompt('Go on');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'CONTEXT_TOO_LARGE' } });
});

/**
 * None of the bodies below has the code that the overflow answer above carries, so the wording has
 * to be enough.
 */
const tooLong = "This model's maximum context length is 32768 tokens.";

it.each([
  { object: 'error', message: tooLong, code: 400 },
  { detail: tooLong },
  [{ error: { message: tooLong } }],
  { detail: [{ loc: ['body', 'messages'], msg: tooLong }] },
  'within a reply',
])('makes room wherever a service says that it needs that: %j', async (body) => {
  sidecar.model.script(
    says('One.'),
    (response) => {
      // The objects and the array come as a refusal with status 400; the string case sends the
      // error as a piece of the reply itself.
      if (typeof body !== 'string') response.writeHead(400).end(JSON.stringify(body));
      else send(response, { object: 'error', message: tooLong, code: 400 });
    },
    says('A summary.'),
    says('Two.'),
  );
  // The first turn leaves something to summarize when the second one overflows.
  for (const prompt of ['Say one', 'Say two']) {
    await sidecar.prompt(prompt);
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  }
  expect(sidecar.all('compaction_end')).toMatchObject([{ reason: 'overflow', ok: true }]);
});

it('keeps the newest messages when no summary can be made', async () => {
  sidecar.tools({ Read: () => 'word '.repeat(7_000) });
  const no = refuses(400, { message: 'No summaries here' });
  const read = callsTools({ name: 'Read' });
  // The refusal meets the request for a summary, so older content is dropped without one, and the
  // turn still goes on to 'Done.'
  sidecar.model.script(read, read, no, says('Done.'));
  await sidecar.prompt('Read it', small());
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('compaction_end')).toMatchObject([
    { ok: true, fallback: true, mark: { fallback: 'retained_tail' } },
  ]);
  expect(lastMessages()?.join()).toMatch(/Read it[\s\S]*word word/);
});

it('compacts when the user wants it, between two turns', async () => {
  await expect(sidecar.call('agent.compact', sidecar.launch())).rejects.toMatchObject({
    data: { errorCode: 'NOTHING_TO_COMPACT' },
  });
  // The model's summary does not mention the skill. The sentence that names 'stories' in the mark
  // is added to it afterwards.
  sidecar.model.script(
    callsTools({ name: 'Skill', args: { id: 'stories' } }),
    says('A long story.'),
    says('They told a story.'),
    says('No.'),
  );
  await sidecar.prompt('Tell me a story');
  await sidecar.ended();
  expect(await sidecar.call('agent.compact', sidecar.launch())).toEqual({ accepted: true });
  // The event is read without waiting, so it has to be there by the time that the call is
  // answered.
  expect(sidecar.all('compaction_end').at(-1)).toMatchObject({
    reason: 'manual',
    ok: true,
    mark: { summary: expect.stringMatching(/^They told a story\.\n\nYou had read .*: stories\./) },
  });
  await sidecar.prompt('Another one?');
  await sidecar.ended();
  expect(lastMessages()?.[1]).toContain('They told a story.');
});

it('notes the last row that a summary covers, also behind replies that have left none', async () => {
  sidecar.model.script(says('A story.'), says(''), says(''), says('They told a story.'));
  for (const content of ['Tell me a story', 'Another']) {
    await sidecar.prompt(content);
    await sidecar.ended();
  }
  await sidecar.call('agent.compact', sidecar.launch());
  const stored = sidecar.asked.find(({ method }) => method === 'session.appendCompaction');
  // Empty replies leave no row, so the newest row to name is the second prompt, although replies
  // came after it.
  expect(stored?.params).toMatchObject({ compaction: { throughMessageId: 'user-2' } });
});
