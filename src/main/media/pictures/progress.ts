/*
 * Records how far one picture has come, and judges afterwards what its failure means for payment.
 * `reach` moves a Progress from stage to stage and notes the HTTP statuses; `end` turns that, with
 * the codes behind an error, into a diagnostic. mayBePaid works from this diagnostic alone.
 */
import { record } from '#shared/values';

type Stage =
  | 'load_input'
  | 'prepare_request'
  | 'request'
  | 'read_response'
  | 'decode_response'
  | 'download_image'
  | 'validate_image'
  | 'save_output';

/** How one picture came about, or why not. Says nothing of what it shows. */
export interface ImageGenerationDiagnostic {
  index: number;
  stage: Stage;
  outcome: 'succeeded' | 'failed' | 'cancelled';
  durationMs: number;
  stageDurationMs: number;
  generationHttpStatus?: number;
  downloadHttpStatus?: number;
  causeCodes: string[];
}

/** Follows one picture from stage to stage. */
export class Progress {
  readonly #index: number;
  readonly #started = performance.now();
  /**
   * Starts equal to `#started`, so time spent before the first `reach` counts for `load_input`.
   */
  #stageStarted = this.#started;
  #stage: Stage = 'load_input';
  #statuses: Pick<ImageGenerationDiagnostic, 'generationHttpStatus' | 'downloadHttpStatus'> = {};

  constructor(index: number) {
    this.#index = index;
  }

  reach(stage: Stage, status?: number): void {
    // Reaching the same stage again, as a download does once its status is known, does not restart
    // its clock.
    if (stage !== this.#stage) this.#stageStarted = performance.now();
    this.#stage = stage;
    if (status === undefined) return;
    // Kept apart because mayBePaid goes by the status of the order: a 404 for the download does
    // not undo a picture that was made.
    const name = stage === 'download_image' ? 'downloadHttpStatus' : 'generationHttpStatus';
    this.#statuses[name] = status;
  }

  end(outcome: ImageGenerationDiagnostic['outcome'], error?: unknown): ImageGenerationDiagnostic {
    const now = performance.now();
    return {
      index: this.#index,
      stage: this.#stage,
      outcome,
      durationMs: Math.round(now - this.#started),
      stageDurationMs: Math.round(now - this.#stageStarted),
      ...this.#statuses,
      causeCodes: imageCauseCodes(error),
    };
  }
}

const MAX_CAUSES = 8;
const MAX_SIBLINGS = 4;
/**
 * Takes codes such as ECONNRESET and two error names; a name such as TypeError fits neither.
 */
const CODE = /^[A-Z][A-Z0-9_]{2,60}$|^(?:Abort|Timeout)Error$/;

/** The codes behind a failure. Its texts may name addresses and prompts, so they stay out. */
export function imageCauseCodes(error: unknown): string[] {
  const causes = new Set([error]);
  const codes = new Set<string>();
  // A Set hands out members added during the loop, so this walks the causes breadth first. Errors
  // that refer to each other are visited once.
  for (const cause of causes) {
    const fields = cause instanceof Error ? cause : record(cause);
    if (!fields) continue;
    const { code, name, errors, cause: deeper } = fields as Record<string, unknown>;
    for (const text of [code, name]) {
      if (typeof text === 'string' && CODE.test(text)) codes.add(text);
    }
    const next = [deeper, ...(Array.isArray(errors) ? errors.slice(0, MAX_SIBLINGS) : [])];
    for (const found of next) if (causes.size < MAX_CAUSES) causes.add(found);
  }
  return [...codes];
}

const NEVER_LEFT: readonly Stage[] = ['load_input', 'prepare_request'];
const NEVER_ARRIVED: readonly string[] = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
];

/** Whether the service may have made the picture, as far as that can be told from here. */
export function mayBePaid(diagnostic: ImageGenerationDiagnostic): boolean {
  // No status means that no answer came, and counts as 0.
  const { stage, causeCodes: codes, generationHttpStatus: status = 0 } = diagnostic;
  if (NEVER_LEFT.includes(stage) || (status >= 400 && status < 500)) return false;
  // An answer outside 400 to 499 counts as possibly paid, even if a later download ended in
  // ECONNREFUSED. Without an answer, only a code that shows the request never arrived rules
  // payment out.
  return status > 0 || !codes.some((code) => NEVER_ARRIVED.includes(code));
}
