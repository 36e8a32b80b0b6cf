/*
 * Drives the dictation controller through whole recordings with a fake microphone and a fake
 * transcriber. `setUp` collects the states that the controller tells, and the tests feed frames or
 * a loss through the callbacks that the controller gave to `record`. They then compare the told
 * phases, the samples handed to the transcriber and the number of open microphones. Many end with
 * another `start`, which shows that the controller is free again.
 */
import { expect, it, vi } from 'vitest';
import type { RecordingOptions } from '#platform';
import type { VoiceState } from '#shared/ipc';
import type { PlatformTranscriber } from './transcriber.ts';
import { PlatformVoiceController } from './voice-controller.ts';
import { MAX_ASR_SAMPLES } from './wave-file.ts';

/**
 * 512 samples at 16,000 a second last 0.032 seconds, and 16,384 / 32,768 gives a volume of 0.5.
 */
const FRAME = new Int16Array(512).fill(16_384);

function setUp({ allows = true } = {}) {
  const states: VoiceState[] = [];
  const microphone = {
    open: 0,
    options: undefined as RecordingOptions | undefined,
    // Not yet granted, so the controller has to go on to `ask`, whose answer each test can choose.
    status: () => 'not-determined' as const,
    ask: async () => allows,
    async record(options: RecordingOptions) {
      microphone.open += 1;
      microphone.options = options;
      // Closing twice lowers the count once, as the controller may close a recording both when it
      // finishes and when it drops it.
      let isOpen = true;
      return {
        async close() {
          if (isOpen) microphone.open -= 1;
          isOpen = false;
        },
      };
    },
    hear: (frame = FRAME) => microphone.options?.onFrame(frame),
  };
  const transcribe = vi.fn<PlatformTranscriber>(async () => 'hello');
  const prepareTranscriber = vi.fn(async () => transcribe);
  const dictation = new PlatformVoiceController({
    microphone,
    prepareTranscriber,
    chosenDevice: async () => undefined,
    onState: (state) => states.push(state),
  });
  const phases = () => states.map(({ phase }) => phase);
  return { dictation, microphone, transcribe, prepareTranscriber, states, phases };
}

it('writes down what was heard', async () => {
  const { dictation, microphone, transcribe, states, phases } = setUp();
  await dictation.start('a');
  microphone.hear();
  expect(states.at(-1)).toEqual({ phase: 'listening', durationSeconds: 0.032, volumeLevel: 0.5 });
  // Refused before any state is told, so the list of phases below shows no trace of it.
  await expect(dictation.start('b')).rejects.toThrow('asr.errors.busy');
  const result = await dictation.stop();
  expect(result).toMatchObject({ text: 'hello', speechSeconds: 0.032, language: 'auto' });
  expect(transcribe.mock.calls[0]?.[0]).toEqual(new Float32Array(512).fill(0.5));
  expect(microphone.open).toBe(0);
  // The first `listening` tells that the microphone is open, the second comes with the frame.
  expect(phases()).toEqual([
    'preparing',
    'starting',
    'listening',
    'listening',
    'transcribing',
    'done',
  ]);
  await expect(dictation.stop()).rejects.toThrow('asr.errors.busy');
  await dictation.start('b');
});

it('opens the microphone for nobody whose words could not be written down', async () => {
  const { dictation, microphone, prepareTranscriber, states } = setUp();
  prepareTranscriber.mockRejectedValueOnce(new Error('asr.errors.key'));
  await expect(dictation.start('a')).rejects.toThrow('asr.errors.key');
  expect(microphone.options).toBeUndefined();
  expect(states.at(-1)).toMatchObject({ phase: 'error', error: 'asr.errors.key' });
  // A failure without recorded sound drops the run, so the next start is not `busy`.
  await dictation.start('b');
});

it('takes the no of the system', async () => {
  const { dictation, microphone } = setUp({ allows: false });
  await expect(dictation.start('a')).rejects.toThrow('asr.errors.microphone');
  expect(microphone.options).toBeUndefined();
});

it.each(['preparing', 'starting', 'listening', 'transcribing'])(
  'closes the microphone when it is cancelled while %s',
  async (phase) => {
    const { dictation, microphone, transcribe, states, phases } = setUp();
    // Stays pending until the signal is aborted, which holds the run in `transcribing` for as long
    // as the test needs.
    transcribe.mockImplementation(
      (_samples, signal) =>
        new Promise((_resolve, reject) =>
          signal.addEventListener('abort', () => reject(signal.reason)),
        ),
    );
    const run = dictation.start('a').then(() => dictation.stop());
    // Handled from the start, so that a rejection during the wait below is not reported as
    // unhandled.
    const failure = run.catch((error) => error);
    // Looks through all phases told so far, so one that passed between two polls still counts.
    await vi.waitUntil(() => phases().includes(phase as VoiceState['phase']), { interval: 0 });
    dictation.cancel();
    expect(await failure).toBeInstanceOf(Error);
    expect(microphone.open).toBe(0);
    // The cancelled run also fails, but it is no longer the current one, so no `error` follows the
    // `idle`.
    expect(states.at(-1)?.phase).toBe('idle');
    await dictation.start('b');
  },
);

it.each<[string, (microphone: ReturnType<typeof setUp>['microphone']) => void, number]>([
  [
    'fills the longest recording',
    ({ hear }) => {
      // Leaves room for one more sample. The next frame of 512 does not fit, so it is left out
      // whole and the recording ends with what it has.
      hear(new Int16Array(MAX_ASR_SAMPLES - 1));
      hear();
    },
    MAX_ASR_SAMPLES - 1,
  ],
  [
    'loses its microphone',
    ({ hear, options }) => {
      hear();
      options?.onLost();
    },
    512,
  ],
])('writes down what there is when the user %s', async (_name, happen, length) => {
  const { dictation, microphone, transcribe, states } = setUp();
  await dictation.start('a');
  happen(microphone);
  // Nothing returns a promise for an early finish, so the test waits for the controller to be
  // free.
  await vi.waitUntil(() => !dictation.isBusy);
  expect(transcribe.mock.calls[0]?.[0].length).toBe(length);
  expect(states.at(-1)).toMatchObject({ phase: 'done', result: { text: 'hello' } });
});

it('keeps what was said until it is written down', async () => {
  const { dictation, microphone, transcribe, states } = setUp();
  await dictation.start('a');
  microphone.hear();
  transcribe.mockRejectedValueOnce(new Error('asr.errors.network'));
  await expect(dictation.stop()).rejects.toThrow('asr.errors.network');
  expect(states.at(-1)).toMatchObject({ phase: 'error', durationSeconds: 0.032 });
  // Does nothing after a failure: the recording is neither sent again nor forgotten until `stop`
  // is called.
  dictation.finishEarly();
  expect(await dictation.stop()).toMatchObject({ text: 'hello', speechSeconds: 0.032 });
  // The samples are converted anew from the kept frames, so both attempts must get the same ones.
  expect(transcribe.mock.calls[1]?.[0]).toEqual(transcribe.mock.calls[0]?.[0]);
  expect(dictation.isHolding).toBe(false);
});

it('tells of a microphone that gives no sound', async () => {
  const { dictation, microphone, states } = setUp();
  await dictation.start('a');
  // No frame has come, so there is nothing to write down and the run ends as a failure.
  microphone.options?.onLost();
  expect(states.at(-1)).toMatchObject({ phase: 'error', error: 'asr.errors.failed' });
  expect(dictation.isBusy).toBe(false);
});
