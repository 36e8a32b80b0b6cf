import type { SessionThinkingLevel } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import {
  formatOf,
  ModelFailure,
  type ModelQuestion,
  modelFailure,
  RefusedMembers,
  requestBody,
  type ToolOffer,
} from '#shared/model-requests';
import type { LaunchProvider, LeftOutTool } from '#shared/sidecar';
import { isShallow, type JsonRecord, record } from '#shared/values';
import { untilAborted } from '#shared/waiting';
import { limitEvents } from './event-limit.ts';
import { FORMATS } from './formats/index.ts';
import { mayMeanTool, RefusedTools } from './refused-tools.ts';
import type { ModelReply, ReplyDelta } from './reply.ts';
import { withOwnNames, withSentNames } from './tool-names.ts';

export type { ModelReply } from './reply.ts';

/** The model that a request goes to, and how it shall answer. */
export interface ModelTarget {
  provider: LaunchProvider;
  thinkingLevel: SessionThinkingLevel;
  /** Longest single reply; what the user has set for the model, or its own limit, when absent. */
  maxTokens?: number;
}

export interface ModelRequest
  extends Pick<ModelQuestion, 'system' | 'messages' | 'tools' | 'tokens' | 'cacheKey'> {
  target: ModelTarget;
  signal: AbortSignal;
  /** Told of every piece of the reply as it comes. */
  onDelta(delta: ReplyDelta): void;
}

export interface ModelClient {
  /** One request, tried once. Fails with a `ModelFailure`, or with the reason of the signal. */
  reply(request: ModelRequest): Promise<ModelReply>;
}

/** How long a stream may stay open behind a whole reply, to tell what that has cost. */
const TAIL_MS = 3_000;
/**
 * How many times longer a service may only show that it is alive. It does so while the model thinks,
 * or while it holds back what the model writes.
 */
const PATIENCE_WITH_SIGNS = 5;

/** Networks that want the user to sign in first answer with their page in place of the service. */
const refusingPages =
  (request: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await request(input, init);
    if (!response.ok || !response.headers.get('content-type')?.startsWith('text/html')) {
      return response;
    }
    await response.body?.cancel();
    throw new Error('A web page came in place of an answer');
  };

export function createModelClient(options: {
  fetch: typeof fetch;
  /** How long a reply may stay silent. */
  idleMs: number;
  /** Told before each request that lacks some of its tools, and once it has them again. */
  onToolsLeftOut(tools: LeftOutTool[]): void;
}): ModelClient {
  const { idleMs } = options;
  const refused = new RefusedMembers();
  const refusedTools = new RefusedTools();

  const bodyOf = ({ target, signal: _, onDelta: __, ...asked }: ModelRequest) => {
    const { provider } = target;
    const { maxTokens, maxTokensSource } = provider.modelConfig ?? {};
    const body = requestBody({
      ...asked,
      ...target,
      // Published limits are only a guess, so only the user's own limit is sent.
      maxTokens: target.maxTokens ?? (maxTokensSource === 'user' ? maxTokens : undefined),
    });
    Object.assign(body, FORMATS[formatOf(provider)].streaming);
    refused.leaveOut(body, provider);
    return body;
  };

  const attempt = async ({ target, signal, onDelta }: ModelRequest, body: JsonRecord) => {
    const { provider } = target;
    const format = formatOf(provider);
    const { send, Reader } = FORMATS[format];
    const idle = new AbortController();
    const silence = setTimeout(() => idle.abort('nothing'), idleMs);
    const signs = setTimeout(() => idle.abort('no word'), idleMs * PATIENCE_WITH_SIGNS);
    const end = AbortSignal.any([signal, idle.signal]);
    const limit = limitEvents(refusingPages(options.fetch), () => silence.refresh());
    const { id: providerId, modelId } = provider;
    const reader = new Reader(onDelta, { format, providerId, modelId });
    let started = false;
    let tail: NodeJS.Timeout | undefined;
    const read = async (done: () => void) => {
      const events = await send(body, { provider, fetch: limit.fetch, signal: end });
      for await (const event of events) {
        if (end.aborted) break;
        const fields = record(event);
        // The connection is free for the next request once the stream has been read to its end.
        if (!fields || reader.isDone) continue;
        started = true;
        signs.refresh();
        limit.reset();
        reader.add(fields);
        if (reader.isWhole) tail ??= setTimeout(() => idle.abort(), TAIL_MS);
        if (reader.isDone) done();
      }
    };
    const reading = new Promise<void>((resolve, reject) => {
      read(resolve)
        .then(resolve, reject)
        .finally(() => clearTimeout(tail));
    });
    try {
      // A stopped reply ends at once, not when its connection has heard of it.
      await untilAborted(reading, end);
      // An aborted stream ends like a finished one.
      end.throwIfAborted();
      return reader.finish();
    } catch (error) {
      signal.throwIfAborted();
      if (reader.isWhole) return reader.finish();
      if (idle.signal.aborted) {
        const { reason } = idle.signal;
        const timeoutMs = reason === 'nothing' ? idleMs : idleMs * PATIENCE_WITH_SIGNS;
        const text = `The model sent ${reason} for ${Math.round(timeoutMs / 1000)} seconds`;
        throw new ModelFailure(ErrorCodes.TIMEOUT, text, { retriable: true });
      }
      throw modelFailure(error, provider, started);
    } finally {
      clearTimeout(silence);
      clearTimeout(signs);
    }
  };

  return {
    async reply(asked) {
      /** The search for a tool that the service refuses without saying which. */
      let search: { refusal: ModelFailure; steps: Iterator<ToolOffer[], void> } | undefined;
      let suspects: ToolOffer[] = [];
      for (;;) {
        const provider = refused.inKnownFormat(asked.target.provider);
        const leftOut = refusedTools.among(asked.tools ?? [], provider);
        if (leftOut.length > 0) options.onToolsLeftOut(leftOut);
        const tools = asked.tools?.filter(
          (tool) => !suspects.includes(tool) && !leftOut.some(({ name }) => name === tool.name),
        );
        const target = { ...asked.target, provider };
        const request = { ...asked, target, ...withSentNames({ tools, messages: asked.messages }) };
        const body = bodyOf(request);
        try {
          const reply = await attempt(request, body);
          const regained = refusedTools.acquit(tools ?? [], provider, asked.cacheKey);
          if (regained.length > 0) options.onToolsLeftOut(regained);
          if (search && suspects.length > 0) {
            refusedTools.suspect(suspects, provider, search.refusal.message);
          }
          return {
            ...reply,
            toolCalls: withOwnNames(reply.toolCalls, asked.tools ?? []),
            // Nobody can store them, nor send them back.
            replay: isShallow(reply.replay) ? reply.replay : undefined,
          };
        } catch (error) {
          if (!(error instanceof ModelFailure)) throw error;
          if (refusedTools.learn(error, provider, tools ?? [], body)) continue;
          if (refused.learn(error, provider, body)) continue;
          if (!mayMeanTool(error)) throw error;
          if (refusedTools.convict(tools ?? [], provider)) continue;
          search ??= { refusal: error, steps: refusedTools.suspects(tools ?? [], asked.cacheKey) };
          const next = search.steps.next();
          if (next.done) throw search.refusal;
          suspects = next.value;
        }
      }
    },
  };
}
