import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from '#platform';
import type { AgentEvent, AgentEventEnvelope, TranscriptMessage } from '#shared/chat';
import type { RequestAnswer, RequestArgs, RequestContract } from '#shared/ipc';

type Request<Key extends keyof RequestContract> = (
  ...args: RequestArgs<Key>
) => Promise<RequestAnswer<Key>>;

export interface TerminalRoadOptions {
  /** Where the sample project and the pictures are put. */
  folder: string;
  page: Page;
  createSession: Request<'sessionCreate'>;
  prompt: Request<'agentPrompt'>;
  resolvePermission: Request<'toolResolvePermission'>;
  /** Has the page show a session. */
  show(sessionId: string, projectPath: string): void;
  /** Every event of the agent, until the returned function is called. */
  onAgentEvent(listener: (envelope: AgentEventEnvelope) => void): () => void;
  print(text: string): void;
}

const PROMPT = 'Read package.json, then write greeting.txt with Hello, then run npm test';

const SAMPLE_PROJECT = {
  'package.json': `${JSON.stringify(
    { name: 'sample', private: true, scripts: { test: 'node test.js' } },
    null,
    2,
  )}\n`,
  'test.js': `const { readFileSync } = require('node:fs');

const greeting = readFileSync('greeting.txt', 'utf8').trim();
if (greeting !== 'Hello') throw new Error(\`expected "Hello", found "\${greeting}"\`);
console.log('The greeting is right.');
`,
};

async function createSampleProject(folder: string): Promise<string> {
  const project = join(folder, 'sample-project');
  await mkdir(project, { recursive: true });
  for (const [name, content] of Object.entries(SAMPLE_PROJECT)) {
    await writeFile(join(project, name), content);
  }
  return project;
}

const inline = (value: unknown) => {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.length > 100 ? `${text.slice(0, 99)}…` : text;
};

const replyOf = ({ role, content }: TranscriptMessage) =>
  role === 'assistant' && content.trim() ? `\nAgent: ${content.trim()}\n` : undefined;

/** What a reader of the terminal wants to know of an event. */
function describe(event: AgentEvent): string | undefined {
  switch (event.type) {
    case 'message_end':
      return replyOf(event.message);
    case 'tool_start':
      return `  → ${event.toolName} ${inline(event.args)}`;
    case 'tool_permission_request':
      return `  ? ${event.request.toolName}: ${event.request.reason} Allowed, since this is a sample.`;
    case 'error':
      return `The turn failed: ${event.error.message}`;
    default:
      return undefined;
  }
}

/**
 * Until the session has its name and nothing moves but what never rests. Runs in the page, which gives
 * up after a while.
 */
const AT_REST = `(async () => {
  const moves = ({ effect, playState }) =>
    playState === 'running' && effect.getComputedTiming().endTime !== Infinity;
  const isNamed = () => !/^New task/.test(document.querySelector('.ct-title')?.textContent ?? '');
  const end = performance.now() + 5000;
  for (let calm = 0; calm < 3 && performance.now() < end; ) {
    await new Promise((passed) => setTimeout(passed, 100));
    calm = isNamed() && !document.getAnimations().some(moves) ? calm + 1 : 0;
  }
})()`;

/**
 * Shows someone without a display what the application does: a first prompt in a sample project,
 * told line by line, with pictures of the window that nobody could see.
 */
export async function walkTerminalRoad(options: TerminalRoadOptions): Promise<void> {
  const { folder, page, print } = options;
  const project = await createSampleProject(folder);

  async function picture(name: string): Promise<void> {
    const path = join(folder, `${name}.png`);
    await page.debugger.attach();
    const shot = (await page.debugger.send('Page.captureScreenshot')) as { data: string };
    await writeFile(path, Buffer.from(shot.data, 'base64'));
    print(`  Picture of the window: ${path}`);
  }

  await picture('start');
  const { session } = await options.createSession({
    projectPath: project,
    permissionMode: 'ask',
  });
  options.show(session.id, project);
  print(`\nYou: ${PROMPT}\n`);

  const ended = new Promise<void>((resolve) => {
    const stop = options.onAgentEvent(({ sessionId, event }) => {
      if (sessionId !== session.id) return;
      const line = describe(event);
      if (line) print(line);
      if (event.type === 'tool_permission_request') {
        const { requestId } = event.request;
        void options.resolvePermission({ requestId, decision: 'allow-once' });
      }
      if (event.type !== 'agent_end' && event.type !== 'error') return;
      stop();
      resolve();
    });
  });
  await options.prompt({ sessionId: session.id, content: PROMPT });
  await ended;
  await page.evaluate(AT_REST);
  await picture('answer');
}
