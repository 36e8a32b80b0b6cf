import type { AgentNews, TurnEnded } from '#main/core';
import type { PhoneConnectionStatus, PhoneFailure } from '#shared/ipc';
import type { PhoneMessage } from '#shared/phone';
import type { TextKey } from '#shared/texts';
import { type CommandContext, PhoneCommands } from '../commands/commands.ts';
import type { PhoneEvent, PhoneTransport } from '../connector/transport.ts';
import type { PhoneMediaFile } from '../files/types.ts';
import { shortened } from './answer.ts';
import { Deadline } from './deadline.ts';
import type { Guard, PhoneConnectionPorts } from './ports.ts';
import { PhoneTask, TASK_MS } from './task.ts';

/** From the code, or from a line that was lost, to a phone that is there. */
const CONNECTING_MS = 150_000;
/** Messages that come again are known by their ids, as far back as this. */
const KNOWN_MESSAGES = 512;

const COMMAND = /^\/(?:status|model|compact)(?:\s|$)/;

type NameIn<Key> = Key extends `phone.replies.${infer Name}` ? Name : never;
/** A text for the phone. */
export type ReplyName = NameIn<TextKey>;

/**
 * One pairing of a phone with a project: from the code that is offered to the end of the
 * connection. Nothing of it counts for the next one.
 */
export class Pairing {
  readonly state: PhoneConnectionStatus & { projectPath: string };
  readonly taskDeadline = new Deadline(() => this.fail('connection'));
  readonly #connectDeadline = new Deadline(() => this.fail('connection'));
  readonly #ports: PhoneConnectionPorts;
  readonly #onFailed: (failure: PhoneFailure) => void;
  readonly #commands: PhoneCommands;
  #assertAccount: Guard = () => {};
  #transport: PhoneTransport | undefined;
  #isLive = true;
  #task: PhoneTask | undefined;
  readonly #known = new Set<string>();
  /** Messages that came while the line was being restored. */
  #held: PhoneMessage[] = [];
  #wasOnline = false;
  #whenOnline: (() => void)[] = [];

  constructor(
    projectPath: string,
    ports: PhoneConnectionPorts,
    /** Called after the end, unless `end` brought it about. */
    onFailed: (failure: PhoneFailure) => void,
  ) {
    this.state = { phase: 'pairing', projectPath, busy: false, approvalRequired: false };
    this.#ports = ports;
    this.#onFailed = onFailed;
    this.#commands = new PhoneCommands(ports);
  }

  get isLive(): boolean {
    return this.#isLive;
  }

  /** Also while its line is being restored. */
  get hasPhone(): boolean {
    return this.#wasOnline;
  }

  /** Settles when the connector was asked for a code, or the pairing has failed. */
  async start(): Promise<void> {
    const { projectPath } = this.state;
    this.#connectDeadline.set(CONNECTING_MS);
    let failure: PhoneFailure = 'account';
    try {
      this.#assertAccount = await this.#ports.authorize();
      this.#assertAccount();
      failure = 'project';
      const projects = await this.#ports.projects();
      this.#assertAccount();
      if (!projects.some(({ path }) => path === projectPath)) throw new Error('No such project');
      if (!this.#isLive) return;
      failure = 'unavailable';
      const transport = await this.#ports.connect({
        onEvent: (event) => this.#isLive && this.#receive(event),
        onExit: () => this.fail('connection'),
      });
      if (!this.#isLive) {
        transport.stop();
        return;
      }
      this.#transport = transport;
      transport.send({ type: 'pair' });
    } catch {
      this.fail(failure);
    }
  }

  /** Ends the connection, and what the phone has running. */
  end(): void {
    if (!this.#isLive) return;
    this.#isLive = false;
    this.#connectDeadline.clear();
    this.taskDeadline.clear();
    this.#transport?.stop();
    this.#task?.drop();
    for (const go of this.#whenOnline.splice(0)) go();
  }

  fail(failure: PhoneFailure): void {
    if (!this.#isLive) return;
    this.end();
    this.#onFailed(failure);
  }

  observe(news: AgentNews): void {
    this.#task?.observe(news);
  }

  turnEnded(end: TurnEnded): void {
    this.#task?.turnEnded(end);
  }

  planSubmitted(sessionId: string): void {
    this.#task?.planSubmitted(sessionId);
  }

  /** The next message begins another conversation. */
  sessionGone(sessionId: string): void {
    if (this.state.sessionId === sessionId) delete this.state.sessionId;
  }

  /** Fails once somebody else has signed in since the pairing. */
  assertAccount(): void {
    this.#assertAccount();
  }

  /** Waits for a line that is being restored. Fails when there is none any more, or no account. */
  async whenReady(): Promise<void> {
    while (this.#isLive && this.state.phase !== 'online') {
      await new Promise<void>((go) => this.#whenOnline.push(go));
    }
    if (!this.#isLive) throw new Error('The phone is gone');
    this.#assertAccount();
  }

  reply(id: string, text: string, final = true): void {
    if (!this.#isLive) return;
    try {
      this.#transport?.send({ type: 'reply', id, text: shortened(text), final });
    } catch {
      this.fail('reply');
    }
  }

  replyWith(id: string, name: ReplyName, final = true): void {
    this.reply(id, this.#ports.text(`phone.replies.${name}`), final);
  }

  readIncoming(id: string): Promise<PhoneMediaFile[]> {
    if (!this.#transport) throw new Error('Incoming media unavailable');
    return this.#transport.readIncoming(id);
  }

  async sendMedia(id: string, file: PhoneMediaFile): Promise<void> {
    await this.#transport?.sendMedia(id, file);
  }

  taskOver(task: PhoneTask, failure?: PhoneFailure): void {
    if (!this.#isLive || this.#task !== task) return;
    this.#task = undefined;
    this.taskDeadline.clear();
    Object.assign(this.state, { busy: false, approvalRequired: false });
    if (failure) this.state.error = failure;
  }

  #receive(event: PhoneEvent): void {
    const { state } = this;
    switch (event.type) {
      case 'qr':
        // Another phone may scan the new code: what the former one has sent meanwhile is void.
        for (const { id } of this.#held.splice(0)) this.#transport?.releaseIncoming(id);
        this.#wasOnline = false;
        this.#connectDeadline.set(CONNECTING_MS);
        Object.assign(state, { phase: 'pairing', qrDataUrl: event.qr });
        return;
      case 'scanned':
        state.phase = 'scanned';
        return;
      case 'connecting':
        if (this.#wasOnline) this.#connectDeadline.set(CONNECTING_MS);
        state.phase = 'connecting';
        delete state.qrDataUrl;
        return;
      case 'online':
        this.#online();
        return;
      case 'message':
        if (state.phase === 'online') void this.#take(event);
        else if (this.#wasOnline) this.#held.push(event);
        else this.#transport?.releaseIncoming(event.id);
        return;
      case 'reply_failed':
        this.fail('reply');
        return;
      default:
        this.fail('connection');
    }
  }

  #online(): void {
    try {
      this.#assertAccount();
    } catch {
      this.fail('account');
      return;
    }
    this.#connectDeadline.clear();
    this.#wasOnline = true;
    this.state.phase = 'online';
    delete this.state.qrDataUrl;
    for (const go of this.#whenOnline.splice(0)) go();
    for (const message of this.#held.splice(0)) void this.#take(message);
  }

  /** Does what a message asks for, and lets its files go. */
  async #take(message: PhoneMessage): Promise<void> {
    try {
      if (!this.#known.has(message.id)) await this.#handle(message);
    } finally {
      if (this.#isLive) this.#transport?.releaseIncoming(message.id);
    }
  }

  #remember(id: string): void {
    this.#known.add(id);
    const [oldest] = this.#known;
    if (this.#known.size > KNOWN_MESSAGES && oldest) this.#known.delete(oldest);
  }

  async #handle(message: PhoneMessage): Promise<void> {
    const { id, unsupported, attachments } = message;
    const text = message.text.trim();
    this.#remember(id);
    const isCommand = text.startsWith('/');
    if (unsupported || (attachments ? isCommand : !text)) return this.replyWith(id, 'unsupported');
    if (text === '/help') return this.replyWith(id, 'commands');
    if (COMMAND.test(text)) return this.#commands.run(text, this.#contextOf(id));
    if (text === '/stop') return this.#stop(id);
    if (this.#task || this.#commands.isBusy) return this.replyWith(id, 'busy');
    if (text === '/new' || text === '/clear') {
      this.#commands.forgetList();
      delete this.state.sessionId;
      return this.replyWith(id, 'newSession');
    }
    if (isCommand) return this.replyWith(id, 'commands');

    this.#task = new PhoneTask(this, this.#ports, message);
    Object.assign(this.state, { busy: true, approvalRequired: false });
    delete this.state.error;
    this.taskDeadline.set(TASK_MS);
    await this.#task.start();
  }

  async #stop(id: string): Promise<void> {
    if (this.#commands.isCompacting) return this.replyWith(id, 'compactingStop');
    await this.#task?.stop();
    this.replyWith(id, 'stopped');
  }

  /** A command ends without a word once the phone has gone on to another conversation. */
  #contextOf(id: string): CommandContext {
    let { sessionId } = this.state;
    const guard = () => {
      const { phase, sessionId: current } = this.state;
      if (!this.#isLive || phase !== 'online' || current !== sessionId) {
        throw new Error('Phone context changed');
      }
      this.#assertAccount();
    };
    return {
      state: this.state,
      guard,
      ensureSession: async () => {
        if (sessionId) return sessionId;
        const created = await this.#ports.createSession(this.state.projectPath);
        guard();
        sessionId = created;
        this.state.sessionId = created;
        return created;
      },
      reply: (text, final) => this.reply(id, text, final),
    };
  }
}
