/** The longest source that is drawn, and the most lines between things. */
export const MERMAID_MAX_SOURCE_CHARS = 20_000;
const MERMAID_MAX_EDGES = 500;
const MAX_MS = 10_000;

const FORBIDDEN_TAGS = 'a audio embed foreignObject iframe image object script style video';
const FORBIDDEN_ATTRIBUTES = 'href target xlink:href';

export interface MermaidRequest {
  id: string;
  source: string;
  maxLength: number;
  maxEdges: number;
}

export type MermaidAnswer = { svg: string } | { error: string };

export class MermaidSourceTooLargeError extends Error {
  constructor() {
    super('Mermaid source exceeds the renderer limit');
    this.name = 'MermaidSourceTooLargeError';
  }
}

let lastJob: Promise<unknown> = Promise.resolve();

/** Runs a job when all earlier ones have ended, however they did. */
export function enqueueMermaidRender<Result>(job: () => Promise<Result>): Promise<Result> {
  const run = lastJob.then(job, job);
  lastJob = run.catch(() => {});
  return run;
}

let worker: Worker | undefined;

/** Has the worker draw. One that takes too long is ended, and the next diagram gets a new one. */
function draw(request: MermaidRequest): Promise<string> {
  worker ??= new Worker('diagram-worker.js');
  const current = worker;
  return new Promise((resolve, reject) => {
    const giveUp = () => {
      current.terminate();
      worker = undefined;
      reject(new Error('The diagram could not be drawn'));
    };
    const timer = setTimeout(giveUp, MAX_MS);
    current.onerror = () => {
      clearTimeout(timer);
      giveUp();
    };
    current.onmessage = ({ data }: MessageEvent<MermaidAnswer>) => {
      clearTimeout(timer);
      if ('svg' in data) resolve(data.svg);
      else reject(new Error(data.error));
    };
    current.postMessage(request);
  });
}

/** The picture without all that could run, lead or load anything. */
async function sanitize(svg: string): Promise<string> {
  const { default: createPurifier } = await import('dompurify');
  const clean = createPurifier(window)
    .sanitize(svg, {
      USE_PROFILES: { svg: true, svgFilters: true },
      FORBID_TAGS: FORBIDDEN_TAGS.split(' '),
      FORBID_ATTR: FORBIDDEN_ATTRIBUTES.split(' '),
      ALLOW_DATA_ATTR: false,
    })
    // References may only lead to definitions within the picture.
    .replace(/url\((?!\s*(?:["']|&quot;)?#)[^)]*\)/gi, 'none')
    .trim();
  if (!/^<svg[\s>]/i.test(clean)) throw new Error('Mermaid did not produce a safe SVG root');
  return clean;
}

/** Draws a diagram, one at a time. Answers its SVG, in which nothing can run. */
export async function renderMermaid(id: string, source: string): Promise<string> {
  if (source.length > MERMAID_MAX_SOURCE_CHARS) throw new MermaidSourceTooLargeError();
  const limits = { maxLength: MERMAID_MAX_SOURCE_CHARS, maxEdges: MERMAID_MAX_EDGES };
  return enqueueMermaidRender(async () => sanitize(await draw({ id, source, ...limits })));
}
