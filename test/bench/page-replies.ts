// The part of the benchmark of replies that runs in the page; see replies.ts.
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { sampleState } from '#renderer/samples';
import { AppShell } from '#renderer/shell';
import { useAppStore } from '#renderer/store';
import type { AgentEvent, TranscriptMessage } from '#shared/chat';

const PIECES_PER_SECOND = 200;
const FRAMES_PER_SECOND = 60;
const SESSION = 'times';

/** About 2,000 characters of all that a reply consists of, different each time. */
const section = (number: number) => `## Step ${number}

The **watcher** of \`src/watch/step${number}.ts\` looks at every file, and _only_ those that have
changed are read again. See [the rules](https://example.com/rules/${number}) for what counts.

${Array.from({ length: 8 }, (_, item) => `- File ${item} of step ${number}, with **${item * 7} lines** in \`lib/part${item}.ts\``).join('\n')}

| File | Lines | Time | Result |
| :-- | --: | --: | --- |
${Array.from({ length: 8 }, (_, row) => `| src/part${row}.ts | ${row * number} | ${row} ms | read *again* |`).join('\n')}

\`\`\`ts
${Array.from({ length: 12 }, (_, line) => `export const value${line} = await read('${number}', { line: ${line}, wait: true });`).join('\n')}
\`\`\`

`;

/**
 * This sentence closes each text, and its appearance in the window tells that the whole reply is
 * shown. It therefore has to be a paragraph of its own.
 */
const endOf = (characters: number) => `That was all of ${characters}.`;

/**
 * Sections are added until there is enough text, which is then cut at the last heading within the
 * wanted length, so no table or code block is left open. If sections had 2,000 characters each,
 * 5,000 would be cut at 4,000. The heading of the first section has no line break before it and is
 * not found, so the wanted length should reach into the second.
 */
function replyOf(characters: number): string {
  let text = '';
  for (let number = 1; text.length < characters; number += 1) text += section(number);
  return `${text.slice(0, text.lastIndexOf('\n## ', characters))}\n${endOf(characters)}`;
}

/** As many paragraphs as there can be, one below the other. */
const linesOf = (characters: number) =>
  `${Array.from({ length: characters / 20 }, (_, line) => `Line ${line} of many.\n\n`).join('')}${endOf(characters)}`;

const tell = (event: AgentEvent) =>
  useAppStore.getState().handleAgentEvent({ sessionId: SESSION, ts: Date.now(), event });

/**
 * Frames that follow one another at 60 a second by their own clock. A busy machine takes longer for
 * them, but has no more to do in each.
 */
const nextFrame = window.requestAnimationFrame.bind(window);
let waiting = new Map<number, FrameRequestCallback>();
let asked = 0;
// Callbacks are only stored here and run when drawFrame says so. The real function was kept above,
// because the loops below would otherwise wait for frames that they have to draw themselves.
window.requestAnimationFrame = (callback) => {
  asked += 1;
  waiting.set(asked, callback);
  return asked;
};
window.cancelAnimationFrame = (id) => waiting.delete(id);

function drawFrame(frame: number) {
  // The map is exchanged before the callbacks run. One that asks for another frame thus lands in
  // the next, while in the same map it would be visited again in this loop.
  const callbacks = waiting;
  waiting = new Map();
  // The callbacks are told the time of the even clock: frame 3 is at 50 ms, however long the
  // machine really took.
  for (const callback of callbacks.values()) callback((frame * 1000) / FRAMES_PER_SECOND);
}

/** Streams a reply into the window as it comes from the agent, until all of it is shown. */
async function stream(characters: number, seconds: number, isOfLines = false) {
  const text = isOfLines ? linesOf(characters) : replyOf(characters);
  const message: TranscriptMessage = {
    id: `reply${characters}`,
    role: 'assistant',
    content: '',
    createdAt: new Date().toISOString(),
    status: 'streaming',
  };
  // The prompt shares the fields of the reply but has its own id and role; its text and status are
  // set as it is sent.
  const prompt: TranscriptMessage = { ...message, id: `prompt${characters}`, role: 'user' };
  tell({ type: 'message_start', message: { ...prompt, content: 'How?', status: 'complete' } });
  tell({ type: 'agent_start' });
  tell({ type: 'message_start', message });
  // Characters in each piece, which need not be a whole number: 30,000 in 10 seconds make 15, and
  // 5,000 make 2.5.
  const length = text.length / (seconds * PIECES_PER_SECOND);
  let shown: Element | undefined;
  // The reply's element is looked up until it exists and then kept. It is the last one on the
  // page, so the search must not begin before the new reply has been drawn.
  const isShown = () => {
    shown ??= [...document.getElementsByClassName('prose-chat')].at(-1);
    return shown?.lastElementChild?.lastElementChild?.textContent === endOf(characters);
  };
  let pieces = 0;
  // Nobody looks before all was sent, as the look costs time as well.
  for (let frame = 1; pieces * length < text.length || !isShown(); frame += 1) {
    await new Promise<void>((drawn) =>
      nextFrame(() => {
        // At 200 pieces and 60 frames a second, 3.33 more are due in each frame. The loop sends 4,
        // 3 and 3 pieces, which makes ten in three frames.
        const due = (frame * PIECES_PER_SECOND) / FRAMES_PER_SECOND;
        for (; pieces < due && pieces * length < text.length; pieces += 1) {
          // The end of one piece and the start of the next are rounded from the same product, so
          // no character is lost or sent twice. With a length of 2.5 the pieces go from 0 to 3 and
          // from 3 to 5.
          const deltaText = text.slice(
            Math.round(pieces * length),
            Math.round((pieces + 1) * length),
          );
          tell({ type: 'message_update', message, stream: 'delta', deltaText });
        }
        // Drawing comes after the pieces, so the callbacks they have asked for still run in this
        // frame.
        drawFrame(frame);
        drawn();
      }),
    );
  }
  tell({ type: 'message_end', message: { ...message, status: 'complete', content: text } });
  tell({ type: 'agent_end' });
}

const CALLS_PER_SECOND = 37;

/** A turn of this many calls, one after the other and without a word between them. */
async function call(calls: number) {
  const id = `turn${calls}`;
  const prompt: TranscriptMessage = {
    id,
    role: 'user',
    content: 'Read them all',
    createdAt: new Date().toISOString(),
    status: 'complete',
  };
  tell({ type: 'message_start', message: prompt });
  tell({ type: 'agent_start' });
  // Each call has a reply without text that starts and ends at once, and then a tool that stays
  // open. The matching end finds it by the same number.
  const begin = (number: number) => {
    const reply: TranscriptMessage = {
      ...prompt,
      id: `${id}-${number}`,
      role: 'assistant',
      content: '',
    };
    tell({ type: 'turn_start' });
    tell({ type: 'message_start', message: { ...reply, status: 'streaming' } });
    tell({ type: 'message_end', message: reply });
    const args = { path: `src/part${number}.ts` };
    tell({ type: 'tool_start', toolCallId: `${id}-call${number}`, toolName: 'Read', args });
  };
  const end = (number: number) => {
    const text = `export const part = ${number};\n`.repeat(50);
    const result = { content: [{ type: 'text', text }] };
    tell({ type: 'tool_end', toolCallId: `${id}-call${number}`, result, isError: false });
    tell({ type: 'turn_end' });
  };
  let begun = 0;
  for (let frame = 1; begun < calls; frame += 1) {
    await new Promise<void>((drawn) =>
      nextFrame(() => {
        // At 37 calls in 60 frames, 0.62 more are due in each frame. Frames 1 and 2 begin a call
        // each, frame 3 none, and frame 4 the next.
        const due = (frame * CALLS_PER_SECOND) / FRAMES_PER_SECOND;
        for (; begun < due && begun < calls; begun += 1) {
          // The call before is ended first, so no two are ever open together.
          if (begun > 0) end(begun - 1);
          begin(begun);
        }
        drawFrame(frame);
        drawn();
      }),
    );
  }
  // The loop stops when the last call has begun, so that one is still open here.
  end(calls - 1);
  tell({ type: 'agent_end' });
}

// The active session must be the one that the events name, and it is set before the window is
// rendered.
useAppStore.setState({ ...sampleState('turn'), activeSessionId: SESSION });
document.documentElement.dataset.theme = 'light';
const root = document.getElementById('root');
if (root) createRoot(root).render(createElement(AppShell));
// The functions are put on the window so that a script outside the page can call them by name.
Object.assign(window, { stream, call });
