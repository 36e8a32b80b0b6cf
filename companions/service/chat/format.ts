import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { JsonRecord } from '#shared/values';
import type { WebSearch } from '../script/index.ts';
import type { SendEvent } from './events.ts';
import type { Meter } from './meter.ts';
import type { ChatRequest } from './request.ts';

/** Writes one answer. Each step is told as it is taken, for those who want to follow it. */
export interface AnswerWriter {
  /** Texts that follow one another are one, and so are thoughts. */
  say(text: string): Promise<void>;
  think(text: string): Promise<void>;
  /** Something else follows what was said or thought. */
  pause?(): Promise<void>;
  /** `input` is JSON. */
  call(name: string, input: string): Promise<void>;
  search?(search: WebSearch): Promise<void>;
  /** The whole answer. */
  end(): Promise<JsonRecord>;
}

/** A format in which the models can be asked. */
export interface ChatFormat<Request extends ChatRequest = ChatRequest> {
  path: RegExp;
  /** The member of a request that says how hard the model shall think. */
  effort: string;
  /** Fails with what the format does not allow. */
  read(body: JsonRecord, headers: IncomingHttpHeaders): Request;
  begin(request: Request, meter: Meter, send: SendEvent): Promise<AnswerWriter>;
}

export const newId = (kind: string) => `${kind}_${randomUUID().replaceAll('-', '')}`;
