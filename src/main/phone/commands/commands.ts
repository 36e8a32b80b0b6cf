/*
 * Parses a phone's command, runs it through the model and compaction ports, and answers in
 * translated text. run admits one command at a time and turns a failure into a reply, so the
 * private methods may simply throw. Listing stores the snapshot it has shown, and selecting by
 * number reads it back, provided that the conversation is still the same. The guard is asked again
 * after waiting, so that a phone that has moved on gets neither a change nor an answer meant for
 * its former conversation.
 */
import type { PhoneConnectionStatus } from '#shared/ipc';
import type { TextKey, Texts } from '#shared/texts';
import type { CompactSession } from './compact.ts';
import type { PhoneModelPort, PhoneModelSnapshot } from './models.ts';

const PAGE_SIZE = 15;
/**
 * A longer selector is refused before any request is made.
 */
const MAX_MODEL_LENGTH = 256;

/**
 * Takes what follows the prefix from the matching keys, so a detail name without a text does not
 * compile.
 */
type NameIn<Key> = Key extends `phone.commandDetails.${infer Name}` ? Name : never;
type DetailName = NameIn<TextKey>;

/** The phone's side of one command. */
export interface CommandContext {
  state: Readonly<PhoneConnectionStatus>;
  /** Fails once the phone has gone on to another conversation, or is gone. */
  guard(): void;
  /** The phone's conversation, made if there is none. */
  ensureSession(): Promise<string>;
  /**
   * Passed as false for the interim notice that compaction has started; the other replies leave it
   * out.
   */
  reply(text: string, isFinal?: boolean): void;
}

export interface CommandPorts {
  models: PhoneModelPort;
  compact: CompactSession;
  text: Texts['text'];
}

/** The list that the numbers of "/model <number>" belong to. */
interface ShownList {
  sessionId: string | undefined;
  snapshot: PhoneModelSnapshot;
}

/**
 * The commands that a phone can give without setting the agent to work: "/status", "/model" and
 * "/compact".
 */
export class PhoneCommands {
  readonly #ports: CommandPorts;
  /**
   * Set before run first waits and cleared in its finally block, which is what keeps two commands
   * from overlapping.
   */
  #running: 'command' | 'compaction' | undefined;
  #shown: ShownList | undefined;

  constructor(ports: CommandPorts) {
    this.#ports = ports;
  }

  get isBusy(): boolean {
    return this.#running !== undefined;
  }

  get isCompacting(): boolean {
    return this.#running === 'compaction';
  }

  /** Forgets the last list: its numbers were those of another conversation. */
  forgetList(): void {
    this.#shown = undefined;
  }

  /** Answers one command. Never fails; says nothing once the phone has gone on. */
  async run(command: string, context: CommandContext): Promise<void> {
    const say = (name: DetailName) => context.reply(this.#text(name));
    // Stands before the try block, so a refused command does not clear the mark of the one that
    // runs.
    if (this.#running) return say('busy');
    const [word, ...rest] = command.split(/\s+/);
    this.#running = word === '/compact' ? 'compaction' : 'command';
    try {
      context.guard();
      // Words other than these two are not checked: they are handled as "/model".
      if (word === '/compact') await this.#compact(rest, context);
      else if (word === '/status') await this.#status(context);
      else if (rest.length === 0 || rest[0] === 'page') await this.#list(rest, context);
      else await this.#select(rest, context);
    } catch {
      // The error may come from the guard itself, so it is asked again before the failure is
      // reported.
      try {
        context.guard();
        say(word === '/compact' ? 'compactFailed' : 'failed');
      } catch {
        // The phone or its account is gone: nobody waits for the answer.
      }
    } finally {
      this.#running = undefined;
    }
  }

  #text(name: DetailName): string {
    return this.#ports.text(`phone.commandDetails.${name}`);
  }

  /**
   * guard and reply are taken out of the context and called on their own, so an implementation
   * must not depend on "this".
   */
  async #compact(rest: readonly string[], { state, guard, reply }: CommandContext): Promise<void> {
    const { sessionId, projectPath = '' } = state;
    if (rest.length > 0) return reply(this.#text('compactUsage'));
    if (state.busy) return reply(this.#text('busy'));
    if (!sessionId) return reply(this.#text('compactEmpty'));
    reply(this.#text('compactStarted'), false);
    const outcome = await this.#ports.compact({ sessionId, projectPath, guard });
    guard();
    reply(this.#text(outcome === 'empty' ? 'compactEmpty' : 'compactDone'));
  }

  async #status({ state, guard, reply }: CommandContext): Promise<void> {
    const { sessionId, projectPath = '' } = state;
    const now = await this.#ports.models.status({ sessionId, projectPath, guard });
    // Waiting for approval outranks running: a busy conversation with an open confirmation is
    // shown as "approval".
    const isWaiting = state.approvalRequired || now.approvalRequired;
    const task = isWaiting ? 'approval' : state.busy || now.running ? 'running' : 'idle';
    const lines: [DetailName, string][] = [
      ['status', this.#text('connected')],
      ['project', projectPath],
      ['task', this.#text(task)],
      ['session', sessionId ?? this.#text('noSession')],
      ['currentModel', now.modelId ?? this.#text('unknownModel')],
    ];
    reply(lines.map(([name, value]) => `${this.#text(name)}: ${value}`).join('\n'));
  }

  async #list(rest: readonly string[], { state, guard, reply }: CommandContext): Promise<void> {
    const { sessionId, projectPath = '' } = state;
    const [, number = '1', ...more] = rest;
    // "/model" alone means page 1, but "page" without a number is refused, as are "0" and "02".
    const isPage = rest.length !== 1 && more.length === 0 && /^[1-9]\d*$/.test(number);
    if (!isPage) return reply(this.#text('usage'));
    const page = Number(number);
    const snapshot = await this.#ports.models.discover({ sessionId, projectPath, guard });
    const { candidates, modelId } = snapshot;
    // An empty list still has one page, which then says that there are no models.
    const pages = Math.max(1, Math.ceil(candidates.length / PAGE_SIZE));
    if (page > pages) return reply(this.#text('usage'));
    // Holds the candidates of all pages, so number 31 can be chosen while page 1 is on display. A
    // page out of range returns earlier and leaves the previous list in force.
    this.#shown = { sessionId, snapshot };

    // Numbers run on across pages: page 3 skips (3 - 1) * 15 = 30 entries and starts at 31.
    const first = (page - 1) * PAGE_SIZE;
    const rows = candidates
      .slice(first, first + PAGE_SIZE)
      .map((id, index) => `${first + index + 1}. ${id}${id === modelId ? ' ✓' : ''}`);
    reply(
      [
        `${this.#text('currentModel')}: ${modelId ?? this.#text('unknownModel')}`,
        `${this.#text('modelList')} (${this.#text('page')} ${page}/${pages}):`,
        ...(rows.length > 0 ? rows : [this.#text('noModels')]),
        '',
        this.#text('usage'),
      ].join('\n'),
    );
  }

  async #select(rest: readonly string[], context: CommandContext): Promise<void> {
    const { state, guard, reply } = context;
    const { projectPath = '' } = state;
    if (state.busy) return reply(this.#text('busy'));
    const selector = rest.length === 2 && rest[0] === 'set' ? rest[1] : rest[0];
    // Two words count as one selector only in the "set" form. With "one two" the selector stays
    // "one", the first word, and the command is refused.
    const isOne = rest.length === 1 || selector !== rest[0];
    if (!selector || !isOne || selector.length > MAX_MODEL_LENGTH) {
      return reply(this.#text('usage'));
    }
    let expected: PhoneModelSnapshot;
    let modelId: string | undefined;
    // After "set", digits are an id and not a number of the list.
    if (rest.length === 1 && /^\d+$/.test(selector)) {
      const shown = this.#shown;
      if (!shown || shown.sessionId !== state.sessionId) return reply(this.#text('listFirst'));
      expected = shown.snapshot;
      modelId = expected.candidates[Number(selector) - 1];
    } else {
      const { sessionId } = state;
      expected = await this.#ports.models.discover({ sessionId, projectPath, guard });
      modelId = expected.candidates.find((id) => id === selector);
    }
    if (!modelId) return reply(this.#text('invalid'));
    guard();
    // A conversation is made only now that the model is known to exist, so a mistyped id does not
    // leave an empty one behind.
    const sessionId = await context.ensureSession();
    await this.#ports.models.select({ sessionId, projectPath, guard }, expected, modelId);
    // The snapshot names the model in use before the change, so a further choice from it would
    // fail the comparison.
    this.forgetList();
    reply(`${this.#text('changed')}: ${modelId}`);
  }
}
