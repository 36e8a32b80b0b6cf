import type { IncomingHttpHeaders } from 'node:http';
import type { JsonRecord } from '#shared/values';
import type { Exchange } from '../http.ts';
import type { Part } from '../script/index.ts';
import type { ChatRequest } from './request.ts';

/** A format in which the models can be asked. */
export interface ChatFormat<Request extends ChatRequest = ChatRequest> {
  path: RegExp;
  /** The member of a request that says how hard the model shall think. */
  effort: string;
  /** Fails with what the format does not allow. */
  read(body: JsonRecord, headers: IncomingHttpHeaders): Request;
  /** Sends the answer piece by piece, as server-sent events. */
  sendStream(exchange: Exchange, request: Request, parts: AsyncIterable<Part>): Promise<void>;
  /** Sends the answer in one piece, once it is complete. */
  sendWhole(exchange: Exchange, request: Request, parts: AsyncIterable<Part>): Promise<void>;
}
