import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { JsonRecord } from '#shared/values';
import type { Part } from '../script/index.ts';
import type { SendEvent } from './events.ts';
import type { Meter } from './meter.ts';
import type { ChatRequest } from './request.ts';

/** Writes one answer. Each step is told as it is taken, for those who want to follow it. */
export interface AnswerWriter {
  add(part: Exclude<Part, { type: 'break' }>): Promise<void>;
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
