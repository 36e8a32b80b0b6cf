// How much of each request to a model is the beginning of the next one, which services keep and
// charge little for. "messages" only finds what it has kept near a mark; its share counts by that rule.
import { createHash, randomFillSync } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { PNG } from 'pngjs';
import { endedToolRow, inCallOrder, type SessionMode, type TranscriptMessage } from '#shared/chat';
import type { RequestFormat } from '#shared/model-requests';
import { type JsonRecord, recordsOf } from '#shared/values';
import { type ModelAnswer, send } from '#test/scripted-model';
import { startSidecar } from '#test/sidecar';

/**
 * A reply without regard to any format. EVENTS turns it into what a service of each format would
 * send, so one story can be played to all three.
 */
interface Reply {
  text?: string;
  calls?: { name: string; args: object }[];
  /** It reaches its longest length. */
  isCutOff?: true;
}

/**
 * Numbers the sealed thoughts, so that no two replies have the same. A request that drops or
 * exchanges an earlier thought then differs from the one before it from that place on.
 */
let replies = 0;

/** The events of a reply that thinks, speaks and calls, as each format tells of them. */
const EVENTS: Record<RequestFormat, (reply: Reply) => (object | string)[]> = {
  chat_completions({ text, calls = [], isCutOff }) {
    // The arguments are spread over lines, unlike compact JSON. If one request repeated them as
    // they came and a later one wrote them compactly, their common beginning would end there.
    const toolCalls = calls.map(({ name, args }, index) => ({
      index,
      id: `c${index}`,
      function: { name, arguments: JSON.stringify(args, null, 1) },
    }));
    const delta = { reasoning_content: 'Let me see.', content: text, tool_calls: toolCalls };
    return [{ choices: [{ delta, finish_reason: isCutOff ? 'length' : 'stop' }] }, '[DONE]'];
  },
  responses({ text, calls = [], isCutOff }) {
    replies += 1;
    // Thought, text, then calls; the place in this list becomes output_index below. A reply
    // without text has no message item, so its calls move up by one.
    const output = [
      { type: 'reasoning', id: `r${replies}`, summary: [], encrypted_content: `sealed ${replies}` },
      ...(text ? [{ type: 'message', role: 'assistant', content: [{ text }] }] : []),
      ...calls.map(({ name, args }, index) => ({
        type: 'function_call',
        call_id: `c${index}`,
        name,
        arguments: JSON.stringify(args, null, 1),
      })),
    ];
    const items = output.map((item, place) => ({
      type: 'response.output_item.done',
      output_index: place,
      item,
    }));
    const status = isCutOff ? 'incomplete' : 'completed';
    return [...items, { type: `response.${status}`, response: { status } }];
  },
  anthropic_messages({ text, calls = [], isCutOff }) {
    replies += 1;
    const blocks = [
      { type: 'thinking', thinking: 'Let me see.', signature: `sealed ${replies}` },
      ...(text ? [{ type: 'text', text }] : []),
      ...calls.map(({ name, args }, index) => ({
        type: 'tool_use',
        id: `c${index}`,
        name,
        input: args,
      })),
    ];
    // Each block is whole when it starts, with no deltas after it, and the reason for stopping
    // follows once all blocks are out.
    return [
      ...blocks.map((content_block, index) => ({
        type: 'content_block_start',
        index,
        content_block,
      })),
      { type: 'message_delta', delta: { stop_reason: isCutOff ? 'max_tokens' : 'end_turn' } },
      { type: 'message_stop' },
    ];
  },
};

const answers =
  (format: RequestFormat, reply: Reply): ModelAnswer =>
  (response: ServerResponse) => {
    send(response);
    for (const event of EVENTS[format](reply)) {
      // Server-sent events may carry a name on a line of its own. Chunks of chat completions have
      // no type, and "[DONE]" is a plain string, so these go without one.
      if (typeof event === 'object' && 'type' in event) response.write(`event: ${event.type}\n`);
      send(response, event);
    }
    response.end();
  };

/** A picture of 1 MB that no format makes much smaller. */
function picture(): string {
  // 600 × 600 pixels of three bytes are 1,080,000 bytes, as colour type 2 drops the alpha channel.
  // Noise hardly compresses, and base64 makes about 1.44 million letters of it. Every call gives
  // another picture.
  const png = new PNG({ width: 600, height: 600 });
  randomFillSync(png.data);
  return PNG.sync.write(png, { colorType: 2 }).toString('base64');
}

/**
 * Matches base64 runs of at least 100,000 letters. The other texts of these stories are far
 * shorter and are broken by spaces and quotes.
 */
const PICTURE_DATA = /[A-Za-z0-9+/=]{100000,}/;
/** A picture costs as much as this many letters, however large it is. */
const AS_CHARGED = 6_000;

/** The parts of a request in the order in which services read them, and which of them are marked. */
function partsOf(body: JsonRecord): { text: string; marked: boolean }[] {
  // Content that is a list is split into its blocks, so each can be found and marked by itself; a
  // message with plain text, or an item without content, stays one part.
  const messages = recordsOf(body.messages ?? body.input).flatMap((message) =>
    Array.isArray(message.content) ? recordsOf(message.content) : [message],
  );
  // The order decides how much a change costs: a request with other tools shares nothing from that
  // tool on, however alike the messages are. Fields that a format lacks add nothing.
  const parts = [
    ...recordsOf(body.tools),
    body.instructions,
    ...recordsOf(body.system),
    ...messages,
  ];
  return parts.flatMap((part) => {
    if (part === undefined) return [];
    // Chat completions leave out the thoughts of earlier turns, as their models want it.
    const text = JSON.stringify(part)
      .replace(/,"reasoning_content":"[^"]*"/, '')
      .replace(PICTURE_DATA, (data) =>
        createHash('sha256').update(data).digest('hex').padEnd(AS_CHARGED),
      );
    // Marks move from request to request, so they are taken out before texts are compared;
    // otherwise a moved mark would look like a changed text. Whether one was there is told by the
    // difference between the two strings.
    const plain = text.replace(/,"cache_control":\{"type":"ephemeral"\}/, '');
    return { text: plain, marked: plain !== text };
  });
}

/** How many parts before a mark the service looks at. */
const LOOK_BACK = 20;

/** Counts what a service with a cache finds of each request that it gets. */
function createCache(needsMarks: boolean) {
  // The hashes of the beginnings kept so far. They last as long as the returned function, which
  // therefore has to see the requests in the order in which they were sent.
  const kept = new Set<string>();
  return (body: JsonRecord) => {
    const hash = createHash('sha256');
    let size = 0;
    // Each place stands for everything up to its part, not for the part alone: parts A, B and C
    // give the hashes of A, AB and ABC. The copy is what gets digested, since a digested hash
    // takes no more text.
    const places = partsOf(body).map(({ text, marked }) => {
      size += text.length;
      return { key: hash.update(text).copy().digest('hex'), size, marked };
    });
    // The window starts at the part itself and runs forward. With a single mark at index 30, a
    // beginning that ends at index 11 is still looked at, and one that ends at 10 is not.
    const isNear = (index: number) =>
      !needsMarks || places.slice(index, index + LOOK_BACK).some(({ marked }) => marked);
    // Takes the longest beginning that is kept and near enough, or 0. This has to come before the
    // next line, or the request would find itself and all of it would count as found.
    const found = places.findLast(({ key }, index) => kept.has(key) && isNear(index))?.size ?? 0;
    // With marks, a beginning is kept just where a part is marked; without them, at the end of
    // every part.
    for (const { key, marked } of places) if (marked || !needsMarks) kept.add(key);
    return { found, size };
  };
}

const read = (path: string) => ({ name: 'Read', args: { path } });
/**
 * Each reply but the last calls one tool, and its result leads to another request. So steps(4)
 * holds five replies and takes five requests.
 */
const steps = (count: number): Reply[] => [
  ...Array.from({ length: count }, (_, index) => ({ text: 'Next.', calls: [read(`${index}.ts`)] })),
  { text: 'That is all.' },
];

/**
 * A turn without a mode runs as "agent". With restart, the session is dropped before the turn and
 * built again from its stored rows.
 */
interface Turn {
  mode?: SessionMode;
  replies: Reply[];
  restart?: true;
}

const submission = { title: 'A door', question: 'Build it?', plan: 'Saw' };
/**
 * Each story strains the beginnings in its own way. Twelve calls and their twelve results, for
 * example, are 24 parts between two requests, more than LOOK_BACK: a mark at the very end alone
 * could not reach the end of the request before.
 */
const STORIES: Record<string, Turn[]> = {
  'steps and turns': [{ replies: steps(8) }, { replies: steps(4) }, { replies: steps(4) }],
  'twelve calls in each reply': [
    {
      replies: [
        ...Array.from({ length: 6 }, (_, reply) => ({
          calls: Array.from({ length: 12 }, (_, index) => read(`${reply}-${index}.ts`)),
        })),
        { text: 'Read.' },
      ],
    },
    { replies: steps(2) },
  ],
  'forty pictures': [
    {
      replies: [
        ...Array.from({ length: 40 }, (_, index) => ({ calls: [read(`${index}.png`)] })),
        { text: 'Seen.' },
      ],
    },
  ],
  'planning begins and ends': [
    { replies: steps(4) },
    { mode: 'plan', replies: steps(3) },
    { replies: steps(3) },
    {
      replies: [
        { calls: [{ name: 'EnterPlan', args: { kind: 'plan' } }] },
        { calls: [read('a.ts')] },
        { calls: [{ name: 'SubmitPlan', args: submission }] },
      ],
    },
    { replies: steps(3) },
  ],
  'a restart': [
    { replies: steps(8) },
    { mode: 'plan', replies: steps(3) },
    { replies: [{ calls: ['a', 'b', 'c'].map(read) }, { text: 'Read.' }] },
    { restart: true, replies: steps(3) },
  ],
  'a restart after a reply in two parts': [
    { replies: [...steps(4).slice(0, 4), { text: 'A long ', isCutOff: true }, { text: 'story.' }] },
    { restart: true, replies: steps(3) },
  ],
};

const sidecar = await startSidecar();
const artifact = { relativePath: 'plans/door.md', sha256: 'aa', sizeBytes: 3 };

/** The transcript as the desktop stores it: calls as they end. */
function storedRows(prompts: ReadonlyMap<string, TranscriptMessage>): TranscriptMessage[] {
  // callPlace holds the order in which the calls began. The rows below are made as calls end, so
  // that order would otherwise be lost to inCallOrder.
  const starts = new Map(
    sidecar
      .all('tool_start')
      .map((start, callPlace) => [start.toolCallId, { ...start, callPlace }]),
  );
  // A prompt has no event of its own here. Its row goes in front of the first event of its turn,
  // and the set sees to it that this happens once.
  const told = new Set<string>();
  return sidecar.events.flatMap(({ event, ts, turnId = '' }) => {
    const prompt = told.has(turnId) ? undefined : prompts.get(turnId);
    told.add(turnId);
    const rows = prompt ? [{ ...prompt, turnId }] : [];
    if (event.type === 'message_end') return [...rows, { ...event.message, turnId }];
    if (event.type !== 'tool_end') return rows;
    const start = starts.get(event.toolCallId);
    // The row needs a time of its start, and gets that of its end. A call whose start is unknown
    // passes undefined instead.
    const row = endedToolRow(event, ts, start && { ...start, startedAt: ts });
    return [...rows, { ...row, turnId }];
  });
}

for (const [story, turns] of Object.entries(STORIES)) {
  console.log(`\n${story}`);
  for (const format of Object.keys(EVENTS) as RequestFormat[]) {
    // Clears what the run before left behind, so that the calls and events read below belong to
    // this story and format alone.
    await sidecar.reset();
    sidecar.tools({
      Read: async ({ path }) => {
        // The first of several calls ends last.
        if (path === 'a') await new Promise((resolve) => setTimeout(resolve, 50));
        // A line of 21 characters, a hundred times: about 2,100 characters for each file, after a
        // first line with its path that makes the files differ.
        const content = `${path}\n${'const door = "open";\n'.repeat(100)}`;
        if (!String(path).endsWith('.png')) return content;
        const pictures = [{ mimeType: 'image/png', data: picture() }];
        return { ok: true, content: `${path} is a picture.`, pictures };
      },
    });
    sidecar.host['plans.enter'] = ({ kind }) => ({ state: 'planning', kind });
    sidecar.host['plans.submit'] = (params) => ({
      proposal: { ...params, id: 'proposal', status: 'rejected', version: 1, artifact },
      state: 'awaiting_approval',
    });
    const provider = {
      ...sidecar.launch().provider,
      apiStyle: format,
      supportsReasoning: true,
      modelConfig: {
        id: 'm',
        name: 'M',
        contextWindow: 1_000_000,
        maxTokens: 32_000,
        reasoning: true,
        input: ['text' as const],
      },
    };
    // Filled turn by turn, so that a restart finds the prompts of the turns before it and not yet
    // its own.
    const prompts = new Map<string, TranscriptMessage>();
    for (const [index, { mode = 'agent', replies, restart }] of turns.entries()) {
      const content = `Request ${index}: ${'look at the door again, '.repeat(10)}please`;
      if (restart) {
        // The rows are built first, from the events heard so far. Then the session is dropped, and
        // session.context hands out the rows as its history. The next request continues the
        // earlier ones just as far as that history comes out the same.
        const messages = inCallOrder(storedRows(prompts));
        await sidecar.call('agent.disposeSession', { sessionId: 's' });
        sidecar.host['session.context'] = () => ({ messages });
      }
      // The key has to equal the id that the sidecar gives the turn, counted from 1 after the
      // reset; with another key storedRows would leave the prompt out.
      prompts.set(`turn-${index + 1}`, {
        id: `user-${index + 1}`,
        role: 'user',
        content,
        createdAt: '',
        status: 'complete',
        ...(mode !== 'agent' && { planning: mode }),
      });
      // All replies of the turn are laid ready before the prompt, since the requests that follow
      // tool calls come without further action here. Inside this loop, "replies" is the list of
      // the turn and not the counter above.
      sidecar.model.script(...replies.map((reply) => answers(format, reply)));
      await sidecar.prompt(content, { provider, mode, projectPath: '/tmp' });
      const end = await sidecar.ended();
      if (end.type === 'error') throw new Error(end.error.message);
    }
    // A new cache for each story and format. Of the three formats, just this one needs marks.
    const look = createCache(format === 'anthropic_messages');
    const requests = sidecar.model.calls.map(({ body }) => look(body));
    // What is found of a request is held against the size of the one before it: 9,900 found after
    // a request of 10,000 is 99 %. The first has none before it and is skipped, so index 0 here
    // belongs to the second request and reads the size of the first.
    const shares = requests
      .slice(1)
      .map(({ found }, index) => found / (requests[index]?.size ?? 1));
    // Every request weighs the same, whatever its size.
    const mean = shares.reduce((sum, share) => sum + share, 0) / shares.length;
    const percent = (share: number) => `${(share * 100).toFixed(1)} %`.padStart(7);
    const below = shares.filter((share) => share < 0.98).length;
    const least = percent(Math.min(...shares));
    console.log(
      `${format.padEnd(20)} least ${least}, mean ${percent(mean)}, below 98 %: ${below} of ${shares.length}`,
    );
  }
}
await sidecar.stop();
