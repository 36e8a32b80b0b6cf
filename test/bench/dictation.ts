// How long a user who dictates waits: from the key to the open microphone, and from the end of what
// was said to its text, beside what the service takes by itself. Needs `pulseaudio` and `espeak-ng`.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { compare } from '#test/compare';
import { startVirtualMicrophone } from '#test/virtual-microphone';
import { startWholeApplication } from '#test/whole-application';

const ROUNDS = 20;

const whole = await startWholeApplication();
const microphone = await startVirtualMicrophone(join(whole.folder, 'sound'));
const key = readFileSync(whole.service.keyFile, 'utf8').trim();
const { page } = whole;

/** Presses the shortcut, and answers how long it takes until the panel is as the test says. */
const toggle = (phase: string | undefined) =>
  page.evaluate(`new Promise((resolve) => {
    const from = performance.now();
    const look = () => {
      const { phase } = document.querySelector('.voice-overlay')?.dataset ?? {};
      if (phase === ${JSON.stringify(phase)}) resolve(performance.now() - from);
      else setTimeout(look);
    };
    const init = { key: 'V', code: 'KeyV', ctrlKey: true, shiftKey: true, bubbles: true };
    document.querySelector('.composer-input').dispatchEvent(new KeyboardEvent('keydown', init));
    look();
  })`) as Promise<number>;

/** A second of silence, which the service answers at once. */
async function askService(): Promise<void> {
  const size = 32_000;
  const wave = Buffer.alloc(44 + size);
  wave.write('RIFF');
  wave.writeUInt32LE(36 + size, 4);
  wave.write('WAVEfmt ', 8);
  for (const [at, value] of [
    [16, 16],
    [20, 0x10001],
    [24, 16_000],
    [28, 32_000],
    [32, 0x100002],
  ]) {
    wave.writeUInt32LE(value ?? 0, at);
  }
  wave.write('data', 36);
  wave.writeUInt32LE(size, 40);
  const body = new FormData();
  body.set('model', 'sensevoice-small');
  body.set('file', new Blob([wave]), 'recording.wav');
  const headers = { authorization: `Bearer ${key}` };
  const address = `${whole.service.url}/v1/audio/transcriptions`;
  const response = await fetch(address, { method: 'POST', headers, body });
  if (!response.ok) throw new Error(await response.text());
  await response.json();
}

await pause(1000);
const ends: number[] = [];
await compare(
  'dictation',
  {
    'the service alone': askService,
    async 'from the key to the open microphone'() {
      const taken = await toggle('listening');
      await pause(1000);
      ends.push(await toggle(undefined));
      return taken;
    },
    'from the end of speech to its text': () => ends.at(-1),
  },
  ROUNDS,
);
await whole.end();
microphone.stop();
process.exit();
