import type { CodeText, CodeToken } from './highlighter.ts';

export interface TokenizeRequest extends CodeText {
  /** The first line whose tokens are wanted. */
  start: number;
}

/**
 * Some of the tokens, in their order. The first answer has none: it tells that the grammar is
 * there.
 */
export interface TokenizeAnswer {
  tokens: CodeToken[][];
  isComplete: boolean;
}

/** A worker that is silent for longer hangs on a line; the other limit is for loading a grammar. */
const MAX_LINE_MS = 400;
const MAX_START_MS = 15_000;

/** Languages in which a line took too long. Their long lines stay plain from then on. */
const slowLanguages = new Set<string>();
let worker: Worker | undefined;
let lastJob: Promise<unknown> = Promise.resolve();

/**
 * Has a worker highlight code whose lines may take any time, one text after the other. A worker that
 * hangs is ended; there are no tokens then.
 */
export function tokenizeBeside(request: TokenizeRequest): Promise<CodeToken[][] | undefined> {
  const job = lastJob.then(() => (slowLanguages.has(request.lang) ? undefined : ask(request)));
  lastJob = job;
  return job;
}

function ask(request: TokenizeRequest): Promise<CodeToken[][] | undefined> {
  return new Promise((resolve) => {
    const giveUp = () => {
      clearTimeout(timer);
      slowLanguages.add(request.lang);
      worker?.terminate();
      worker = undefined;
      resolve(undefined);
    };
    // An answer may have come while the page itself was busy: it is heard first.
    const giveUpAfter = (time: number) =>
      setTimeout(() => {
        timer = setTimeout(giveUp);
      }, time);
    let timer = giveUpAfter(MAX_START_MS);
    try {
      worker ??= new Worker('highlight-worker.js', { type: 'module' });
    } catch {
      return giveUp();
    }
    const found: CodeToken[][] = [];
    worker.onerror = giveUp;
    worker.onmessage = ({ data: { tokens, isComplete } }: MessageEvent<TokenizeAnswer>) => {
      clearTimeout(timer);
      found.push(...tokens);
      if (isComplete) resolve(found);
      else timer = giveUpAfter(MAX_LINE_MS);
    };
    worker.postMessage(request);
  });
}
