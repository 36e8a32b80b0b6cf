import { setTimeout as pause } from 'node:timers/promises';
import type { AgentEventEnvelope, AgentEventType } from '#shared/chat';
import { messageOf } from '#shared/errors';
import type { DesktopProcess, DesktopProgram, ProgramName } from './desktop-process.ts';
import type { News, Order } from './desktop-program.ts';
import type { RunningService } from './service.ts';

/** Something that a person has said to the agent. */
export interface Saying {
  content: string;
  /** The application has taken it. Otherwise it may stand in the transcript or not. */
  taken: boolean;
}

/** One life of the application, from its start to its end. */
export interface Life {
  /** The events that reached the page, with their times. */
  seen: { at: number; envelope: AgentEventEnvelope }[];
  /** Set when it was killed: it could not bring its last words to the store. */
  killedAt?: number;
}

export interface StoryOptions {
  program: DesktopProgram;
  service: RunningService;
  dataDir: string;
  /** The folder that the agent works in. */
  projectPath: string;
  /**
   * Told of every moment: of those that the story names, and of all that passes between the person
   * and the application. May end a program in it.
   */
  onMoment(moment: string, kill: (program: ProgramName) => boolean): void;
}

/** A person gives up when something has not worked for so long. */
const PATIENCE_MS = 60_000;
const LOOK_AGAIN_MS = 50;
/** The person looks this often at a queue that stands still before sending its first prompt. */
const LOOKS_AT_A_RESTING_QUEUE = 20;

const SLOWLY = 'be slow for 2 seconds, then say';

/**
 * A person at work with the agent: whatever dies over it, the person tries again, starts the
 * application anew when that is gone, and remembers what was said and shown.
 */
export class Story {
  readonly said: Saying[] = [];
  readonly lives: Life[] = [];
  sessionId = '';

  readonly #options: StoryOptions;
  #desktop: DesktopProcess | undefined;
  /** Settle when the children of an application that is gone are gone, too. */
  readonly #farewells: Promise<void>[] = [];
  #marks = 0;
  #isAtPeace = false;

  constructor(options: StoryOptions) {
    this.#options = options;
  }

  async run(): Promise<void> {
    const { projectPath } = this.#options;
    const { session } = await this.#insist('a session', () =>
      this.#request('sessionCreate', { title: 'Story', projectPath }),
    );
    this.sessionId = session.id;

    await this.#say((mark) => `say ${mark}`);
    await this.#rest();
    await this.#say((mark) => `write ${mark}.txt with bread`);
    await this.#rest();
    await this.#steer(SLOWLY, 'message_update');
    await this.#steer('run sleep 1, then say', 'tool_start');
    await this.#queueBehindAReply();
    await this.#followAReply();
    await this.#carryOutAPlan();
    await this.#runATask();
    await this.#abort();
    await this.#quit();
    await this.#say((mark) => `say ${mark}`);
    await this.#rest();
    await this.#quit();

    // Messages still under way arrive with the next start, which nothing disturbs.
    this.#isAtPeace = true;
    await this.#open();
    await this.#quit();
    await Promise.all(this.#farewells);
  }

  /** Ends the application as it should end: one that is killed over it is started again for that. */
  async #quit(): Promise<void> {
    await this.#insist('an orderly end', async () => {
      const desktop = await this.#open();
      desktop.quit();
      const exit = await desktop.exited;
      if (exit !== 0) throw new Error(`it ended with ${exit}`);
    });
  }

  /** Ends what still runs, for a story that could not be told to its end. */
  async abandon(): Promise<void> {
    this.#desktop?.kill('main');
    await this.#desktop?.exited;
  }

  /** Says something into a turn that `shows` that it is at work, or after it when that is over. */
  async #steer(words: string, shows: AgentEventType): Promise<void> {
    const { sessionId } = this;
    const turnId = await this.#say((mark) => `${words} ${mark}`);
    await this.#shows(turnId, shows);
    await this.#say(
      (mark) => `say ${mark}`,
      async (content) => {
        const { status } = await this.#request('agentGetStatus', sessionId);
        await (status.currentTurnId === turnId
          ? this.#request('agentSteer', { sessionId, expectedTurnId: turnId, content })
          : this.#request('agentPrompt', { sessionId, content }));
      },
    );
    this.#moment(`steered after ${shows}`);
    await this.#rest();
  }

  async #queueBehindAReply(): Promise<void> {
    const turnId = await this.#say((mark) => `${SLOWLY} ${mark}`);
    for (let count = 0; count < 2; count += 1) {
      await this.#say(
        (mark) => `say ${mark}`,
        (content) => this.#request('agentQueuePush', { sessionId: this.sessionId, content }),
      );
    }
    await this.#shows(turnId, 'message_update');
    this.#moment('a reply that others wait for');
    await this.#rest();
  }

  async #followAReply(): Promise<void> {
    await this.#shows(await this.#say((mark) => `${SLOWLY} ${mark}`), 'message_update');
    this.#moment('a reply in the middle');
    await this.#rest();
  }

  async #carryOutAPlan(): Promise<void> {
    const { sessionId } = this;
    const plans = async () => (await this.#request('plansPending', { sessionId })).plans;
    await this.#insist('an approved plan', async () => {
      const desktop = await this.#open();
      await desktop.host('session.configure', { id: sessionId, mode: 'plan' });
      await this.#say((mark) => `make a plan for ${mark}`);
      await this.#rest();
      const proposal = (await plans()).find(({ status }) => status === 'pending');
      if (!proposal) throw new Error('the agent has no plan');
      const { id: proposalId, turnId, toolCallId } = proposal;
      await this.#request('plansResolve', {
        proposalId,
        sessionId,
        turnId,
        toolCallId,
        action: 'approve',
        targetPermissionMode: 'auto',
      });
    });
    await this.#insist('the end of the plan', async () => {
      const open = (await plans()).filter(
        ({ status, executionState }) =>
          status === 'pending' || executionState === 'queued' || executionState === 'running',
      );
      if (open.length > 0) throw new Error(`open: ${JSON.stringify(open)}`);
    });
    await this.#rest();
  }

  async #runATask(): Promise<void> {
    const { runId } = await this.#insist('a task', async () => {
      const task = { title: 'Greet', prompt: 'say hello' };
      const { task: created } = await this.#request('scheduledCreate', task);
      return await this.#request('scheduledExecute', created.id);
    });
    await this.#insist('the end of the task', async () => {
      const { runs } = await this.#request('scheduledListRuns');
      const run = runs.find(({ id }) => id === runId);
      if (run?.status === 'running') throw new Error('the run is open');
    });
  }

  async #abort(): Promise<void> {
    const turnId = await this.#say((mark) => `be slow for 60 seconds, then say ${mark}`);
    await this.#shows(turnId, 'message_update');
    await this.#insist('an abort', () =>
      this.#request('agentAbort', { sessionId: this.sessionId, turnId }),
    );
    await this.#rest();
  }

  /** Says something, in other words each time that it is refused. */
  #say(words: (mark: string) => string): Promise<string>;
  #say<Answer>(
    words: (mark: string) => string,
    send: (content: string) => Promise<Answer>,
  ): Promise<Answer>;
  async #say(
    words: (mark: string) => string,
    send = async (content: string): Promise<unknown> => {
      const prompt = { sessionId: this.sessionId, content };
      return (await this.#request('agentPrompt', prompt)).turnId;
    },
  ): Promise<unknown> {
    return this.#insist(`"${words('…')}"`, async () => {
      this.#marks += 1;
      const saying: Saying = { content: words(`w${this.#marks}`), taken: false };
      this.said.push(saying);
      const answer = await send(saying.content);
      saying.taken = true;
      return answer;
    });
  }

  /** Waits for an event of the turn, or for its end. */
  async #shows(turnId: string, type: AgentEventType): Promise<void> {
    await this.#insist(type, async () => {
      const isSeen = this.lives.some(({ seen }) =>
        seen.some(({ envelope }) => envelope.turnId === turnId && envelope.event.type === type),
      );
      if (isSeen) return;
      const { status } = await this.#request('agentGetStatus', this.sessionId);
      if (status.currentTurnId === turnId) throw new Error('the agent is silent');
    });
  }

  /** Waits until nothing runs or waits in the session, and all that was said stands there. */
  async #rest(): Promise<void> {
    const { sessionId } = this;
    let looks = 0;
    await this.#insist('rest', async () => {
      const { status } = await this.#request('agentGetStatus', sessionId);
      const { entries } = await this.#request('agentQueueList', { sessionId });
      if (status.isRunning) {
        looks = 0;
        throw new Error('a turn runs');
      }
      const [first] = entries;
      if (first) {
        looks += 1;
        if (looks % LOOKS_AT_A_RESTING_QUEUE === 0) {
          await this.#request('agentQueuePrioritize', { turnId: first.id });
        }
        throw new Error(`prompts wait: ${JSON.stringify(entries)}`);
      }
      const { session } = await (await this.#open()).host('session.get', { id: sessionId });
      const stored = new Set(session?.messages.map(({ content }) => content));
      const missing = this.said.find(({ content, taken }) => taken && !stored.has(content));
      if (missing) throw new Error(`"${missing.content}" does not stand there`);
    });
  }

  /** Tries until it works. */
  async #insist<Result>(what: string, attempt: () => Promise<Result>): Promise<Result> {
    const deadline = Date.now() + PATIENCE_MS;
    for (;;) {
      try {
        return await attempt();
      } catch (error) {
        if (Date.now() > deadline) throw new Error(`${what} did not come: ${messageOf(error)}`);
        await pause(LOOK_AGAIN_MS);
      }
    }
  }

  readonly #request: DesktopProcess['request'] = async (key, ...args) =>
    (await this.#open()).request(key, ...args);

  /** The running application, started when there is none. */
  async #open(): Promise<DesktopProcess> {
    this.#desktop ??= this.#start();
    const desktop = this.#desktop;
    await desktop.ready;
    return desktop;
  }

  #start(): DesktopProcess {
    const { program, dataDir, service } = this.#options;
    const life: Life = { seen: [] };
    this.lives.push(life);
    const onNews = (news: News | Order) => this.#hear(news, life);
    const desktop = program.start({ dataDir, service, onNews });
    desktop.ready.catch(() => {});
    void desktop.exited.then((exit) => {
      if (exit !== 0) life.killedAt = Date.now();
      this.#desktop = undefined;
      this.#farewells.push(
        this.#insist('the end of the children', async () => {
          const left = desktop.leftovers();
          if (left.length > 0) throw new Error(left.join(', '));
        }),
      );
    });
    return desktop;
  }

  #hear(news: News | Order, life: Life): void {
    if ('event' in news) {
      const { event } = news.event;
      life.seen.push({ at: Date.now(), envelope: news.event });
      if (event.type === 'tool_permission_request') {
        const { requestId } = event.request;
        this.#request('toolResolvePermission', { requestId, decision: 'allow-once' }).catch(
          () => {},
        );
      }
      this.#moment(event.type);
    } else if ('request' in news) {
      this.#moment(news.request);
    } else if ('child' in news) {
      this.#moment('a new child');
    }
  }

  #moment(moment: string): void {
    const kill = (program: ProgramName) =>
      !this.#isAtPeace && (this.#desktop?.kill(program) ?? false);
    this.#options.onMoment(moment, kill);
  }
}
