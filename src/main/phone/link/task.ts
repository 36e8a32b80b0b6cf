import type { AgentNews, TurnEnded } from '#main/core';
import type { AgentEvent } from '#shared/chat';
import { CodedError, ErrorCodes, stableCode } from '#shared/errors';
import { MAX_FILES, MAX_MESSAGE_BYTES, MAX_TOTAL_BYTES, type PhoneMessage } from '#shared/phone';
import {
  isMediaTool,
  type MediaTool,
  type PhoneMediaItem,
  phoneMediaResults,
} from '../files/outgoing.ts';
import type { PhoneMediaFile } from '../files/types.ts';
import { composeAnswer } from './answer.ts';
import type { Pairing, ReplyName } from './pairing.ts';
import type { Guard, PhoneConnectionPorts } from './ports.ts';

const MINUTE_MS = 60_000;
export const TASK_MS = 15 * MINUTE_MS;
/** A film takes up to 20 minutes, and the answer to it a little more. */
const MEDIA_TOOL_MS = 23 * MINUTE_MS;
const SENDING_MS = 25 * MINUTE_MS;

/** Events that come before the turn has a name are kept for then, up to this number. */
const MAX_EARLY_NEWS = 128;
const MAX_TEXTS = 64;
const MAX_TEXT_LENGTH = 12_000;

/** What the phone is told when nothing has failed, but the conversation can't go on yet. */
const REFUSALS: Partial<Record<string, ReplyName>> = {
  AGENT_BUSY: 'busy',
  PLAN_WAITING: 'approval',
};

/** The events of a turn that the phone is told. */
const TOLD: ReadonlySet<AgentEvent['type']> = new Set<AgentEvent['type']>([
  'error',
  'message_end',
  'tool_permission_request',
  'asktool_request',
  'tool_start',
  'tool_end',
]);

/** One task from the phone: from its message to the last answer. */
export class PhoneTask {
  readonly #pairing: Pairing;
  readonly #ports: PhoneConnectionPorts;
  readonly #message: PhoneMessage;
  #assertAccount: Guard = () => {};
  #sessionId: string | undefined;
  #turnId: string | undefined;
  /** Whether the agent was asked to begin. Turns of the session before that are somebody else's. */
  #isPrompted = false;
  #early: (() => void)[] = [];
  #isStopping = false;
  #voice: AbortController | undefined;
  #isOver = false;

  readonly #texts = new Map<string, string>();
  readonly #mediaCalls = new Map<string, MediaTool>();
  readonly #media = new Map<string, PhoneMediaItem>();
  #hasAsked = false;
  /** Whether something other than the user has ended the turn. */
  #hasFailed = false;

  constructor(pairing: Pairing, ports: PhoneConnectionPorts, message: PhoneMessage) {
    this.#pairing = pairing;
    this.#ports = ports;
    this.#message = message;
  }

  /** Settles when the agent has begun, or the phone was told why not. */
  async start(): Promise<void> {
    try {
      await this.#dispatch();
    } catch (error) {
      if (!this.#pairing.isLive) return;
      const refusal = REFUSALS[stableCode(error) ?? ''];
      const failed = refusal ?? (this.#voice ? 'voiceFailed' : 'failed');
      this.#end(this.#isStopping ? 'stopped' : failed);
    }
  }

  /** The user wants it to end. Settles when the agent was told. */
  async stop(): Promise<void> {
    this.#isStopping = true;
    this.#voice?.abort();
    await this.#abort();
  }

  /** The phone is gone, and nobody waits for an answer. */
  drop(): void {
    void this.stop();
  }

  /** Hears of all agents. */
  observe({ envelope, turnId }: AgentNews): void {
    const { sessionId, parentToolCallId, event } = envelope;
    if (parentToolCallId || !TOLD.has(event.type)) return;
    this.#heard(sessionId, turnId, () => this.#note(event));
  }

  turnEnded({ sessionId, turnId, reason }: TurnEnded): void {
    this.#heard(sessionId, turnId, () => {
      if (this.#isOver) return;
      this.#isOver = true;
      if (this.#hasFailed || reason === 'error') void this.#finish('failed');
      else void this.#finish(reason === 'aborted' ? 'stopped' : 'empty');
    });
  }

  planSubmitted(sessionId: string): void {
    this.#heard(sessionId, undefined, () => this.#askAtDesktop());
  }

  #heard(sessionId: string, turnId: string | undefined, note: () => void): void {
    if (!this.#isPrompted || sessionId !== this.#sessionId || this.#isOver) return;
    if (this.#turnId) {
      if (!turnId || turnId === this.#turnId) note();
      return;
    }
    this.#early.push(() => this.#heard(sessionId, turnId, note));
    if (this.#early.length > MAX_EARLY_NEWS) this.#pairing.fail('task');
  }

  async #dispatch(): Promise<void> {
    const ports = this.#ports;
    const pairing = this.#pairing;
    const { projectPath } = pairing.state;
    this.#assertWanted();
    this.#assertAccount = await ports.authorize();
    this.#assertWanted();
    const projects = await ports.projects();
    this.#assertWanted();
    if (!projects.some(({ path }) => path === projectPath)) throw new Error('Project removed');

    const sessionId = pairing.state.sessionId ?? (await ports.createSession(projectPath));
    this.#assertWanted();
    pairing.state.sessionId = sessionId;
    this.#sessionId = sessionId;
    const { content, files } = await this.#read(sessionId);
    const assertWanted = () => this.#assertWanted();
    assertWanted();
    const prompt = { sessionId, projectPath, content, files, assertWanted };
    this.#isPrompted = true;
    this.#turnId = await this.#inSession(ports.prompt(prompt));
    // The stop may have come while the agent began.
    if (!pairing.isLive || this.#isStopping) await this.#abort();
    for (const hear of this.#early.splice(0)) hear();
  }

  /** What the desktop answers about the session. Once that is gone, the next message begins another. */
  async #inSession<Answer>(asked: Promise<Answer>): Promise<Answer> {
    try {
      return await asked;
    } catch (error) {
      const { state } = this.#pairing;
      const isGone = stableCode(error) === 'NOT_FOUND';
      if (isGone && state.sessionId === this.#sessionId) delete state.sessionId;
      throw error;
    }
  }

  /** Fails when the phone, the account or the wish is gone. Called after each wait. */
  #assertWanted(): void {
    const { isLive, state } = this.#pairing;
    const isSameSession = !this.#sessionId || state.sessionId === this.#sessionId;
    if (!isLive || this.#isStopping || !isSameSession) throw new Error('Phone context changed');
    this.#pairing.assertAccount();
    this.#assertAccount();
  }

  async #read(sessionId: string): Promise<{ content: string; files: PhoneMediaFile[] }> {
    const { id, attachments, text } = this.#message;
    const content = text.trim();
    if (!attachments) return { content, files: [] };
    const files = await this.#pairing.readIncoming(id);
    this.#assertWanted();
    const [voice] = files;
    if (voice?.mime !== 'audio/silk') return { content, files };

    // Writing it down costs, and would be for nothing while the desktop works there.
    const { projectPath } = this.#pairing.state;
    const guard = () => this.#assertWanted();
    const asked = this.#ports.models.status({ sessionId, projectPath, guard });
    const now = await this.#inSession(asked);
    if (now.running) throw new CodedError('AGENT_BUSY', 'The conversation is busy');
    if (now.approvalRequired) throw new CodedError('PLAN_WAITING', 'A plan waits at the desktop');

    this.#voice = new AbortController();
    this.#reply('voiceTranscribing', false);
    const said = (await this.#ports.transcribeVoice(voice, this.#voice.signal)).trim();
    const all = [content, said].filter(Boolean).join('\n');
    // A command has to be typed: it may cost something, and ears can be wrong.
    if (!said || said.startsWith('/') || Buffer.byteLength(all) > MAX_MESSAGE_BYTES) {
      throw new Error('Invalid voice transcript');
    }
    this.#assertWanted();
    return { content: all, files: [] };
  }

  async #abort(): Promise<void> {
    if (!this.#sessionId || !this.#turnId || this.#isOver) return;
    await this.#ports.abort(this.#sessionId, this.#turnId).catch(() => {
      if (this.#pairing.isLive) this.#pairing.state.error = 'task';
    });
  }

  #note(event: AgentEvent): void {
    switch (event.type) {
      case 'error':
        this.#hasFailed = event.error.code !== ErrorCodes.TURN_ABORTED;
        return;
      case 'message_end': {
        const { role, id, content } = event.message;
        if (role !== 'assistant' || !content.trim()) return;
        this.#texts.set(id, content.slice(0, MAX_TEXT_LENGTH));
        const [oldest] = this.#texts.keys();
        if (this.#texts.size > MAX_TEXTS && oldest) this.#texts.delete(oldest);
        return;
      }
      case 'tool_permission_request':
      case 'asktool_request':
        this.#askAtDesktop();
        return;
      case 'tool_start':
        if (!isMediaTool(event.toolName)) return;
        if (event.toolName === 'PlatformMedia') this.#pairing.taskDeadline.set(MEDIA_TOOL_MS);
        this.#mediaCalls.set(event.toolCallId, event.toolName);
        return;
      case 'tool_end': {
        const tool = this.#mediaCalls.get(event.toolCallId);
        if (!tool) return;
        this.#mediaCalls.delete(event.toolCallId);
        for (const made of phoneMediaResults(tool, event.toolCallId, event.result)) {
          this.#media.set(made.path, made);
        }
      }
    }
  }

  #askAtDesktop(): void {
    this.#pairing.state.approvalRequired = true;
    if (!this.#hasAsked) this.#reply('approval', false);
    this.#hasAsked = true;
  }

  /** `outcome` is what the phone reads unless the agent has said all that it wanted to. */
  async #finish(outcome: 'failed' | 'stopped' | 'empty'): Promise<void> {
    const pairing = this.#pairing;
    const hasFailed = outcome === 'failed';
    try {
      const media = [...this.#media.values()];
      const areSent = media.length === 0 || (await this.#sendMedia(media));
      await pairing.whenReady();
      const { text } = this.#ports;
      const delivered = areSent ? 'mediaDelivered' : 'mediaFailed';
      const lead = media.length > 0 && { lead: text(`phone.replies.${delivered}`) };
      const said = hasFailed ? [] : [...this.#texts.values()];
      // Half a sentence would look like the whole answer.
      const isWhole = said.length > 0 && outcome !== 'stopped';
      const answer = isWhole ? said : [...said, text(`phone.replies.${outcome}`)];
      pairing.reply(
        this.#message.id,
        composeAnswer(answer, { ...lead, cutNote: text('phone.replies.cut') }),
      );
      const failure = hasFailed ? 'task' : undefined;
      pairing.taskOver(this, areSent ? failure : 'reply');
    } catch {
      // Only the account that has asked may read the answer.
      pairing.fail('account');
    }
  }

  /** False when something of it has not arrived. Nothing is sent a second time. */
  async #sendMedia(media: readonly PhoneMediaItem[]): Promise<boolean> {
    const pairing = this.#pairing;
    const sessionId = this.#sessionId ?? '';
    let areSent = media.length <= MAX_FILES;
    let total = 0;
    pairing.taskDeadline.set(SENDING_MS);
    await pairing.whenReady();
    this.#reply('mediaSending', false);
    for (const made of media.slice(0, MAX_FILES)) {
      await pairing.whenReady();
      if (this.#isStopping) return false;
      try {
        const file = await this.#ports.readMedia(sessionId, made);
        await pairing.whenReady();
        total += file.bytes.length;
        if (total > MAX_TOTAL_BYTES) throw new Error('Too much for one task');
        await pairing.sendMedia(this.#message.id, file);
      } catch {
        areSent = false;
      }
    }
    return areSent;
  }

  #reply(name: ReplyName, isFinal: boolean): void {
    this.#pairing.replyWith(this.#message.id, name, isFinal);
  }

  #end(name: ReplyName): void {
    this.#isOver = true;
    this.#reply(name, true);
    const isRefusal = Object.values(REFUSALS).includes(name);
    this.#pairing.taskOver(this, isRefusal ? undefined : 'task');
  }
}
