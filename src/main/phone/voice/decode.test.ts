/*
 * Runs `decodePhoneVoice` against small scripts in place of the real decoding thread, so that each
 * ending can be played without any sound. The expected outcome is a number of samples or the
 * message of an error.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { decodePhoneVoice } from './decode.ts';

const folder = mkdtempSync(join(tmpdir(), 'phone-voice-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Left without its call, so that each row adds the message to send in brackets.
 */
const TELL = "import { parentPort } from 'node:worker_threads'; parentPort.postMessage";

it.each([
  ['has decoded it', `${TELL}(new Float32Array(3));`, false, 3],
  ['finds no sound', `${TELL}(undefined);`, false, 'asr.errors.audio'],
  ['finds more than two minutes', `${TELL}(new Float32Array(1920001));`, false, 'asr.errors.audio'],
  ['dies', 'process.exit(1);', false, 'asr.errors.audio'],
  ['hangs while the user stops it', 'setInterval(() => {}, 1000);', true, 'asr.errors.cancelled'],
])('waits for a thread that %s', async (_, script, isStopped, outcome) => {
  const file = join(folder, 'thread.mjs');
  writeFileSync(file, script);
  const stop = new AbortController();
  if (isStopped) setTimeout(() => stop.abort(), 100);
  // Success and failure both become a plain value, so one comparison serves every row. The scripts
  // never read the nine bytes.
  const decoded = decodePhoneVoice(file, new Uint8Array(9), stop.signal).then(
    (samples) => samples.length,
    (error) => error.message,
  );
  expect(await decoded).toBe(outcome);
});
