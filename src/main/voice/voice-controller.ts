import type { MicrophoneAccess, Recording, RecordingOptions } from '#platform';
import type { VoiceResult, VoiceState } from '#shared/ipc';
import { safeVoiceError, voiceFailure } from './failures.ts';
import type { PlatformTranscriber, PrepareTranscriber } from './transcriber.ts';
import { FULL_SCALE, MAX_ASR_SAMPLES, SAMPLE_RATE } from './wave-file.ts';

export interface VoiceControllerOptions {
  microphone: Pick<MicrophoneAccess, 'status' | 'ask' | 'record'>;
  prepareTranscriber: PrepareTranscriber;
  /** The microphone that the user has chosen. */
  chosenDevice(): Promise<RecordingOptions['device']>;
  /** Hears of every change, 31 times a second while the microphone is open. */
  onState(state: VoiceState, requestId: string): void;
}

/** One recording, from the wish for it to its text. */
interface Run {
  id: string;
  end: AbortController;
  transcribe?: PlatformTranscriber | undefined;
  recording?: Recording;
  frames: Int16Array[];
  /** In all frames. */
  length: number;
}

const IDLE: VoiceState = { phase: 'idle', durationSeconds: 0, volumeLevel: 0 };

const secondsOf = ({ length }: Run) => length / SAMPLE_RATE;

function volumeOf(frame: Int16Array): number {
  let sum = 0;
  for (const sample of frame) sum += (sample / FULL_SCALE) ** 2;
  return frame.length > 0 ? Math.sqrt(sum / frame.length) : 0;
}

function convertFrames({ frames, length }: Run): Float32Array {
  const samples = new Float32Array(length);
  let at = 0;
  for (const frame of frames) {
    for (const sample of frame) {
      samples[at] = sample / FULL_SCALE;
      at += 1;
    }
  }
  return samples;
}

/** Writes down what the user says, one recording at a time. What is recorded stays in memory. */
export class PlatformVoiceController {
  readonly #options: VoiceControllerOptions;
  #run: Run | undefined;
  #state = IDLE;

  constructor(options: VoiceControllerOptions) {
    this.#options = options;
  }

  get state(): VoiceState {
    return this.#state;
  }

  get isBusy(): boolean {
    return this.#run !== undefined && this.#state.phase !== 'error';
  }

  /** A recording runs, or is kept for another attempt to write it down. */
  get isHolding(): boolean {
    return this.#run !== undefined;
  }

  /** Settles when the microphone is open. It opens for nobody whose words can't be written down. */
  async start(id: string): Promise<void> {
    if (this.isBusy) throw voiceFailure('busy');
    const run: Run = { id, end: new AbortController(), frames: [], length: 0 };
    const { signal } = run.end;
    this.#run = run;
    this.#tell(run, { ...IDLE, phase: 'preparing' });
    try {
      const device = await this.#options.chosenDevice();
      if (signal.aborted) throw voiceFailure('cancelled');
      run.transcribe = await this.#options.prepareTranscriber(signal);
      signal.throwIfAborted();
      if (!(await this.#mayListen())) throw voiceFailure('microphone');
      signal.throwIfAborted();
      this.#tell(run, { ...IDLE, phase: 'starting' });
      await this.#listen(run, device);
    } catch (error) {
      this.#fail(run, error);
      throw error;
    }
  }

  /**
   * Closes the microphone, and answers what was said. When that failed, what was recorded is kept,
   * and the next call has it written down once more.
   */
  async stop(): Promise<VoiceResult> {
    const run = this.#run;
    const { phase } = this.#state;
    if (!run || !(phase === 'listening' || phase === 'error')) throw voiceFailure('busy');
    return this.#finish(run);
  }

  /**
   * Closes the microphone as `stop` does, where it is open, when there is a reason other than the
   * user's wish. The words reach the user with the last state.
   */
  finishEarly(): void {
    // A failure reaches the listeners of the state, so it needs no handling here.
    const { phase } = this.#state;
    if (phase === 'listening') this.stop().catch(() => {});
    else if (phase === 'preparing' || phase === 'starting') this.cancel();
  }

  /** Closes the microphone, and forgets what was said. */
  cancel(): void {
    const run = this.#run;
    if (!run) return;
    this.#drop(run);
    this.#tell(run, IDLE);
  }

  async #mayListen(): Promise<boolean> {
    const { microphone } = this.#options;
    return microphone.status() === 'granted' || (await microphone.ask());
  }

  async #listen(run: Run, device: RecordingOptions['device']): Promise<void> {
    const recording = await this.#options.microphone.record({
      device,
      onFrame: (frame) => this.#hear(run, frame),
      onLost: () => this.#handleLoss(run),
    });
    if (run.end.signal.aborted) {
      await recording.close();
      run.end.signal.throwIfAborted();
    }
    run.recording = recording;
    this.#tell(run, { phase: 'listening', durationSeconds: secondsOf(run), volumeLevel: 0 });
  }

  #hear(run: Run, frame: Int16Array): void {
    if (run.end.signal.aborted) return;
    if (run.length + frame.length > MAX_ASR_SAMPLES) {
      // A recording that reaches the limit is written down, not lost.
      if (this.#run === run) this.finishEarly();
      return;
    }
    run.frames.push(frame);
    run.length += frame.length;
    if (this.#state.phase !== 'listening') return;
    const volumeLevel = volumeOf(frame);
    this.#tell(run, { phase: 'listening', durationSeconds: secondsOf(run), volumeLevel });
  }

  #handleLoss(run: Run): void {
    if (this.#run !== run || this.#state.phase === 'transcribing') return;
    if (run.length > 0) this.finishEarly();
    else this.#fail(run, voiceFailure('failed'));
  }

  async #finish(run: Run): Promise<VoiceResult> {
    const { signal } = run.end;
    this.#tell(run, { phase: 'transcribing', durationSeconds: secondsOf(run), volumeLevel: 0 });
    try {
      await run.recording?.close();
      signal.throwIfAborted();
      const started = performance.now();
      run.transcribe ??= await this.#options.prepareTranscriber(signal);
      const text = await run.transcribe(convertFrames(run), signal);
      signal.throwIfAborted();
      const speechSeconds = secondsOf(run);
      const transcribeSeconds = (performance.now() - started) / 1000;
      const result = { text, speechSeconds, transcribeSeconds, language: 'auto' };
      this.#run = undefined;
      this.#tell(run, { phase: 'done', durationSeconds: speechSeconds, volumeLevel: 0, result });
      return result;
    } catch (error) {
      // The account or its key may be what has to change.
      run.transcribe = undefined;
      this.#fail(run, error, secondsOf(run));
      throw error;
    }
  }

  /**
   * A recording that was given up has told its end already. One with `keptSeconds` can be asked for
   * again.
   */
  #fail(run: Run, error: unknown, keptSeconds = 0): void {
    if (this.#run !== run) return;
    if (keptSeconds === 0) this.#drop(run);
    const durationSeconds = keptSeconds;
    this.#tell(run, { ...IDLE, phase: 'error', durationSeconds, error: safeVoiceError(error) });
  }

  #drop(run: Run): void {
    this.#run = undefined;
    run.end.abort();
    run.frames = [];
    void run.recording?.close();
  }

  #tell(run: Run, state: VoiceState): void {
    this.#state = state;
    this.#options.onState(state, run.id);
  }
}
