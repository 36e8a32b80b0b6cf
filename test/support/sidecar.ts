/*
 * Runs the built agent sidecar as a child process and plays the desktop for it, exchanging
 * JSON-RPC messages as lines over stdin and stdout. Calls from the test go out with an id and
 * settle when the reply with that id arrives, while the sidecar's own requests are answered from a
 * replaceable host table. Events are collected in one list, which the waiting and listing helpers
 * search. A scripted model stands behind the provider settings, so a test scripts its answers,
 * sends a prompt and waits for the turn's end.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import {
  type AgentEvent,
  type AgentEventEnvelope,
  endedToolRow,
  type TranscriptMessage,
} from '#shared/chat';
import type { AgentPromptParams, SidecarMethods, SidecarParams } from '#shared/sidecar';
import { type ScriptedModel, startScriptedModel } from './scripted-model.ts';

const program = fileURLToPath(new URL('../../dist/companions/agent-sidecar.mjs', import.meta.url));

type Host = Record<string, (params: Record<string, unknown>) => unknown>;
type EventOf<Type> = Extract<AgentEvent, { type: Type }>;

export interface SidecarUnderTest {
  process: ChildProcess;
  model: ScriptedModel;
  /** Answers what the sidecar asks the desktop for; tests put their own in. */
  host: Host;
  /** The sidecar's requests to the desktop. */
  asked: { method: string; params: Record<string, unknown> }[];
  events: AgentEventEnvelope[];
  errorOutput(): string;
  call<Name extends keyof SidecarMethods>(
    method: Name,
    params?: Parameters<SidecarMethods[Name]>[0],
  ): Promise<ReturnType<SidecarMethods[Name]>>;
  write(line: string): void;
  launch(more?: Partial<SidecarParams>): SidecarParams;
  prompt(content: string, more?: Partial<AgentPromptParams>): Promise<void>;
  /** Events of one kind, in their order. */
  all<Type extends AgentEvent['type']>(type: Type): EventOf<Type>[];
  /** The rows that the events leave in the session's transcript. */
  rows(): TranscriptMessage[];
  /** Waits until an event of the kind has come that the test accepts. */
  next<Type extends AgentEvent['type']>(
    type: Type,
    accept?: (event: EventOf<Type>, envelope: AgentEventEnvelope) => boolean,
  ): Promise<EventOf<Type>>;
  /** Waits for the end of the turn, and answers its event. */
  ended(turnId?: string): Promise<EventOf<'agent_end' | 'error'>>;
  /** The desktop's tools of these names; each answers what the function gives. */
  tools(tools: Record<string, ToolScript>): void;
  /** Forgets all that was said, asked and scripted, for the next test. */
  reset(): Promise<void>;
  stop(): Promise<void>;
}

type ToolScript = (args: Record<string, unknown>, call: Record<string, unknown>) => unknown;

/** Tools that change nothing. */
const HARMLESS = new Set(['Read', 'Glob', 'Grep']);

/**
 * Events with a parentToolCallId belong to work inside a tool call, so their end is not the end of
 * the turn.
 */
const isEnd = ({ event, parentToolCallId }: AgentEventEnvelope) =>
  !parentToolCallId && (event.type === 'agent_end' || event.type === 'error');

/** The real program, with a scripted model and a desktop that the test plays. */
export async function startSidecar(env: Record<string, string> = {}): Promise<SidecarUnderTest> {
  const model = await startScriptedModel();
  const child = spawn(process.execPath, [program], {
    stdio: ['pipe', 'pipe', 'pipe'],
    env: { ...process.env, AGENT_SIDECAR_HASTE: '1000', ...env },
  });
  // Listening starts right away, because an exit that came before would be missed, and both stop
  // and the waits depend on it.
  const exited = once(child, 'exit');
  const events: AgentEventEnvelope[] = [];
  const asked: SidecarUnderTest['asked'] = [];
  const pending = new Map<string, { resolve(value: unknown): void; reject(error: Error): void }>();
  // Waiting helpers put their checks here, to be run again whenever an event or a request arrives.
  const watchers = new Set<() => void>();
  let stderr = '';
  child.stderr.on('data', (text) => {
    stderr += text;
  });
  const write = (line: string) => void child.stdin.write(`${line}\n`);
  // A function, so that reset gets a fresh table without the handlers that a test has put in.
  const desktop = (): Host => ({
    'tools.list': () => ({ tools: [] }),
    'session.context': () => ({ messages: [] }),
    'session.appendCompaction': ({ compaction }) => ({ compaction }),
    'tools.abort': () => ({ aborted: 1 }),
  });

  const answerHost = async (id: string, method: string, params: Record<string, unknown>) => {
    asked.push({ method, params });
    for (const watcher of watchers) watcher();
    try {
      // The table is read at the time of the request, so a handler may be swapped while the
      // sidecar runs. A method without a handler is answered with null.
      const result = await sidecar.host[method]?.(params);
      // JSON leaves out undefined members, so without the null the reply would carry neither a
      // result nor an error.
      write(JSON.stringify({ jsonrpc: '2.0', id, result: result ?? null }));
    } catch (error) {
      const { message, errorCode } = error as Error & { errorCode?: string };
      const data = errorCode ? { errorCode } : undefined;
      write(JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32000, message, data } }));
    }
  };
  createInterface({ input: child.stdout }).on('line', (line) => {
    const { id, method, params, result, error } = JSON.parse(line);
    // The sidecar wraps its requests in host.proxy: the method that is really meant, and its
    // params, lie one level deeper.
    if (method === 'host.proxy') void answerHost(id, params.method, params.params);
    else if (method === 'agent.event') {
      events.push(params);
      for (const watcher of watchers) watcher();
    } else if (id) {
      // Replies may come in any order, since the id alone decides which call they settle. An
      // error's further members, such as its code, are copied onto the Error that the caller
      // catches.
      const call = pending.get(id);
      pending.delete(id);
      if (error) call?.reject(Object.assign(new Error(error.message), error));
      else call?.resolve(result);
    }
  });

  // Settles with the first value other than undefined that find gives, so false or 0 would count
  // as found.
  const when = <Value>(find: () => Value | undefined): Promise<Value> =>
    new Promise((resolve, reject) => {
      const look = () => {
        const found = find();
        if (found === undefined) return;
        watchers.delete(look);
        resolve(found);
      };
      watchers.add(look);
      // What is awaited may have come already, and then no later event would trigger the check.
      look();
      // Keeps a test from waiting for a dead process, and shows what it printed. Once the promise
      // has resolved, this rejection has no effect.
      void exited.then(() => reject(new Error(`The sidecar ended: ${stderr}`)));
    });

  let calls = 0;
  let turns = 0;
  const sidecar: SidecarUnderTest = {
    process: child,
    model,
    host: desktop(),
    asked,
    events,
    errorOutput: () => stderr,
    write,
    call(method, params) {
      calls += 1;
      const id = `call-${calls}`;
      return new Promise((resolve, reject) => {
        pending.set(id, { resolve: resolve as (value: unknown) => void, reject });
        write(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
      });
    },
    // Members in more replace the defaults whole, without merging: a test that changes one
    // provider setting must pass a complete provider, including the model's baseUrl.
    launch: (more) => ({
      sessionId: 's',
      mode: 'agent',
      thinkingLevel: 'off',
      infiniteProviderRetry: false,
      commandShell: {
        id: 'bash',
        dialect: 'posix',
        label: 'Bash',
        available: true,
        isDefault: true,
      },
      scratchDir: '/tmp/scratch',
      attachmentsDir: '/tmp/attachments',
      provider: {
        id: 'p',
        name: 'Tessary',
        vendorKey: 'tessary',
        baseUrl: model.baseUrl,
        modelId: 'main-model',
        apiKey: 'key-that-stays-secret',
        authKind: 'api_key',
        apiStyle: 'chat_completions',
        supportsReasoning: false,
        supportsVision: true,
        supportedThinkingLevels: ['off'],
      },
      desktopTools: [],
      pluginTools: [],
      pluginSkills: [],
      trustedExtensions: [],
      subagents: [],
      subagentProviders: {},
      subagentModelKeys: [],
      ...more,
    }),
    // Resolves with the reply to agent.prompt; ended is what waits for the turn. The counter rises
    // before the first await, so ended() already refers to this turn even if the prompt has not
    // been awaited.
    async prompt(content, more) {
      turns += 1;
      const turn = { turnId: `turn-${turns}`, userMessageId: `user-${turns}` };
      const launch = sidecar.launch(more);
      await sidecar.call('agent.prompt', { ...launch, content, attachments: [], ...turn });
    },
    all: (type) =>
      events.flatMap(({ event }) => (event.type === type ? [event as EventOf<typeof type>] : [])),
    rows: () =>
      events.flatMap(({ event, ts }) => {
        if (event.type === 'message_end') return [event.message];
        if (event.type !== 'tool_end') return [];
        // The start is matched by toolCallId and may be missing. Its startedAt is the time of the
        // end event, because all gives events without their envelopes.
        const start = sidecar
          .all('tool_start')
          .find(({ toolCallId }) => toolCallId === event.toolCallId);
        return [endedToolRow(event, ts, start && { ...start, startedAt: ts })];
      }),
    // Searches from the oldest event kept, so asking twice for the same type gives the same event
    // unless accept tells them apart.
    next: (type, accept = () => true) =>
      when(
        () =>
          events.find(
            (envelope) =>
              envelope.event.type === type &&
              accept(envelope.event as EventOf<typeof type>, envelope),
          )?.event as EventOf<typeof type> | undefined,
      ),
    // The default is worked out when ended is called, and means the latest prompt: after two
    // prompts it is "turn-2".
    ended: (turnId = `turn-${turns}`) =>
      when(
        () =>
          events.find((envelope) => envelope.turnId === turnId && isEnd(envelope))?.event as
            | EventOf<'agent_end' | 'error'>
            | undefined,
      ),
    // Replaces the earlier tools altogether, both in the list and in what can be executed.
    tools(tools) {
      sidecar.host['tools.list'] = () => ({
        tools: Object.keys(tools).map((name) => ({
          name,
          description: name,
          parameters: { type: 'object' },
          risk: HARMLESS.has(name) ? 'low' : 'high',
        })),
      });
      sidecar.host['tools.execute'] = async (call) => {
        const result = await tools[String(call.toolName)]?.(call.args as never, call);
        // A result with an ok member is passed on as it stands, which lets a tool report failure.
        // Anything else becomes text: 42 gives the content "42", and undefined gives "done".
        const whole = typeof result === 'object' && result !== null && 'ok' in result;
        return whole ? result : { ok: true, isError: false, content: String(result ?? 'done') };
      };
    },
    // The session is disposed of first, while the old host handlers can still answer. The lists
    // are emptied in place because the test holds the same arrays. Turn numbers start again at 1,
    // so an old "turn-1" end left in events would satisfy ended too early; call ids keep counting.
    async reset() {
      await sidecar.call('agent.disposeSession', { sessionId: 's' });
      sidecar.host = desktop();
      model.forget();
      events.length = 0;
      asked.length = 0;
      turns = 0;
    },
    // Closing stdin is the signal to exit, and the model stays up until the process has gone.
    // Output on stderr is checked last, so that it includes what was printed during shutdown.
    async stop() {
      child.stdin.end();
      await exited;
      await model.close();
      // Warnings of the runtime count as faults: nobody reads them until something breaks.
      if (stderr) throw new Error(`The sidecar complained: ${stderr}`);
    },
  };
  return sidecar;
}
