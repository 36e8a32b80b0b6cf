import { ErrorCodes } from '#shared/errors';
import { ModelFailure } from '#shared/model-requests';
import type { UserEntry } from '../context/conversation.ts';
import type { ModelReply } from '../model/client.ts';
import { pause } from '../model/pause.ts';
import { keepPictures } from '../pictures/kept.ts';
import { ReplyMessage } from './events.ts';
import { type AgentWork, type LoopServices, setupTokens } from './work.ts';

const MAX_OVERFLOWS = 2;

/** How a service answers that it cannot take a picture, among other things. */
const REFUSALS: ReadonlySet<string> = new Set([
  ErrorCodes.PROVIDER_ERROR,
  ErrorCodes.CONTEXT_TOO_LARGE,
]);

/** How a service answers that it does not know the thoughts that came back to it. */
const ABOUT_THOUGHTS = /thinking|reasoning|signature|encrypted|not persisted/i;

/** Gets one reply out of the model, however often it has to be asked. */
export class ReplyRequest {
  /** The reply as the transcript shows it so far. */
  message: ReplyMessage;
  private readonly steered = new AbortController();
  private calling = false;
  private retries = 0;
  private overflows = 0;
  /** Messages whose pictures are left out, to see whether the service refuses those. */
  private readonly suspects: UserEntry[] = [];
  private refusal = '';

  constructor(
    private readonly work: AgentWork,
    private readonly services: LoopServices,
  ) {
    this.message = new ReplyMessage(work.events, work.setup().target.provider);
  }

  /** Nothing when the user has put something in between: a message, or the wish to stop. */
  async run(): Promise<ModelReply | undefined> {
    const { signal, stop, inbox } = this.work;
    const arrived = inbox?.arrived;
    const steer = () => this.steered.abort();
    const giveUpCalls = () => this.giveUpCalls();
    arrived?.addEventListener('abort', steer);
    stop.addEventListener('abort', giveUpCalls);
    try {
      for (;;) {
        try {
          return await this.ask();
        } catch (error) {
          signal.throwIfAborted();
          if (this.steered.signal.aborted) return undefined;
          if (!(error instanceof ModelFailure)) throw error;
          this.message.reset();
          this.calling = false;
          if (!arrived?.aborted) await this.recover(error);
          signal.throwIfAborted();
          if (arrived?.aborted || stop.aborted) return undefined;
        }
      }
    } finally {
      this.bringPicturesBack();
      arrived?.removeEventListener('abort', steer);
      stop.removeEventListener('abort', giveUpCalls);
    }
  }

  /** Once the turn is to end, words are still worth waiting for, but no call would be run. */
  private giveUpCalls(): void {
    if (this.calling && this.work.stop.aborted) this.steered.abort();
  }

  /** Gives new pictures the form in which they are sent, and keeps those that tools have read. */
  private async fitPictures(signal: AbortSignal): Promise<void> {
    const { conversation, scratchDir } = this.work;
    await conversation.fitPictures(async (pictures) => {
      const fitted = await this.services.fitPictures(pictures, signal);
      const read = pictures.flatMap(({ file }, index) => {
        const picture = fitted[index];
        return file && picture ? { ...picture, file } : [];
      });
      // Without its file, the agent is told after a restart that it can read the picture again.
      if (read.length > 0) await keepPictures(scratchDir, read).catch(() => {});
      return fitted;
    });
  }

  private async ask(): Promise<ModelReply> {
    const { work } = this;
    const signal = AbortSignal.any([work.signal, this.steered.signal]);
    const setup = work.setup();
    const { target, system, tools } = setup;
    const { sessionId, parentToolCallId } = work.events.origin;
    let silent = true;
    work.activity({ phase: 'waiting-model' });
    if (target.provider.supportsVision) await this.fitPictures(signal);
    return await this.services.model.reply({
      target,
      system,
      messages: work.conversation.messages(target.provider.supportsVision),
      tools: [...tools.values()],
      cacheKey: parentToolCallId ?? sessionId,
      tokens: work.conversation.tokens(setupTokens(setup)),
      signal,
      onDelta: ({ text, thinking, toolCall, searches }) => {
        if (silent) {
          work.activity();
          this.tellRefusedPictures();
        }
        silent = false;
        if (toolCall) {
          this.calling = true;
          this.giveUpCalls();
        }
        if (text || thinking) this.message.add({ text, thinking });
        if (searches) this.message.search(searches);
      },
    });
  }

  /** Does what may let the next try succeed, or gives up with the failure. */
  private async recover(failure: ModelFailure): Promise<void> {
    const { work } = this;
    if (failure.errorCode === ErrorCodes.CONTEXT_TOO_LARGE && this.overflows < MAX_OVERFLOWS) {
      this.overflows += 1;
      if (await work.makeRoom(work.setup(), 'overflow')) return;
    }
    this.retries += 1;
    const { patience } = this.services;
    const delay = patience.retryDelayMs(this.retries, failure, work.infiniteRetry);
    if (delay !== undefined) {
      await this.wait(failure, delay);
      return;
    }
    if (ABOUT_THOUGHTS.test(failure.message) && work.conversation.dropReplays()) return;
    const isRefusal = REFUSALS.has(failure.errorCode);
    if (isRefusal && this.leaveOutPictures(failure)) return;
    this.bringPicturesBack();
    // What else it refuses can be any part of a reply that came back to it as it was.
    if (isRefusal && !failure.data.retriable && work.conversation.dropReplays()) return;
    if (!work.nextModel?.()) throw failure;
    this.retries = 0;
    this.message.end('aborted');
    this.message = new ReplyMessage(work.events, work.setup().target.provider);
  }

  private leaveOutPictures({ message }: ModelFailure): boolean {
    const entries = this.work.conversation.leaveOutPictures();
    if (this.suspects.length === 0) this.refusal = message;
    this.suspects.push(...entries);
    return entries.length > 0;
  }

  private bringPicturesBack(): void {
    for (const entry of this.suspects.splice(0)) entry.refused = false;
  }

  /** The service answers without the pictures: the user must know that the agent has not seen them. */
  private tellRefusedPictures(): void {
    const isUsers = this.suspects.splice(0).some(({ id }) => id);
    if (!isUsers) return;
    const { provider } = this.work.setup().target;
    const error = { code: ErrorCodes.PICTURES_REFUSED, message: this.refusal };
    new ReplyMessage(this.work.events, provider).end('error', { error });
  }

  private async wait(
    { errorCode, message, data }: ModelFailure,
    retryDelayMs: number,
  ): Promise<void> {
    const { signal, stop, infiniteRetry } = this.work;
    const { networkCode, providerStatus } = data;
    this.work.activity({
      phase: 'retrying',
      attempt: this.retries,
      infinite: infiniteRetry,
      retryDelayMs,
      error: { code: errorCode, message, networkCode, providerStatus },
    });
    await pause(retryDelayMs, AbortSignal.any([signal, stop, this.steered.signal]));
  }
}
