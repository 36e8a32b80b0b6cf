import { execFile, spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { hasProgram } from '../../src/platform/chromium/system/programs.ts';

const run = promisify(execFile);

const START_TIMEOUT_MS = 60_000;

const PROGRAMS = ['pulseaudio', 'pacat', 'espeak-ng', 'pocketsphinx_continuous'];

/** Whether this machine has what it takes to speak to the application, and to be understood. */
export const canSpeak = PROGRAMS.every(hasProgram);

/** A microphone that hears what a voice says. */
export interface VirtualMicrophone {
  /** Settles when the sentence was said. */
  speak(sentence: string): Promise<void>;
  /** How many programs listen. */
  listeners(): Promise<number>;
  stop(): void;
}

/** Programs that are started from then on find it, as the only one of this machine. */
export async function startVirtualMicrophone(folder: string): Promise<VirtualMicrophone> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const socket = join(folder, 'sound');
  const modules = [
    `module-native-protocol-unix socket=${socket} auth-anonymous=1`,
    'module-null-sink sink_name=speech',
    'module-remap-source master=speech.monitor source_name=microphone',
  ];
  const options = ['-n', '--exit-idle-time=-1', '--use-pid-file=no'];
  const server = spawn('pulseaudio', [...options, ...modules.flatMap((name) => ['-L', name])], {
    env: { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder },
    stdio: 'ignore',
  });
  process.env.PULSE_SERVER = `unix:${socket}`;
  const choose = () => run('pactl', ['set-default-source', 'microphone']);
  const deadline = Date.now() + START_TIMEOUT_MS;
  while (Date.now() < deadline && !(await choose().catch(() => false))) await pause(50);
  // Without anything to play, sound comes in lumps of two seconds.
  const play = ['--playback', '--device=speech', '--latency-msec=20'];
  const silence = spawn('pacat', [...play, '--raw', '/dev/zero'], { stdio: 'ignore' });
  return {
    async speak(sentence) {
      const file = join(folder, 'sentence.wav');
      await run('espeak-ng', ['-v', 'en-us', '-s', '140', '-w', file, sentence]);
      await run('paplay', ['--device=speech', file]);
    },
    async listeners() {
      const { stdout } = await run('pactl', ['list', 'short', 'source-outputs']);
      // One of them passes the sound on to the microphone.
      return stdout.split('\n').filter((line) => line && !line.includes('module-remap')).length;
    },
    stop() {
      silence.kill();
      server.kill();
    },
  };
}
