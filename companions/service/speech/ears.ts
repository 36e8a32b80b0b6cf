import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

const RECOGNIZER = 'pocketsphinx_continuous';
const RECOGNIZER_TIMEOUT_MS = 60_000;

/**
 * The sentences that it understands, as they are spoken and as they are written. The model of the
 * service follows them.
 */
const SENTENCES: Record<string, string> = {
  help: 'help',
  'say good morning': 'say good morning',
  'list the files': 'list the files',
  'read the read me': 'read the readme',
  'run the tests': 'run the tests',
  'make a plan': 'make a plan',
};

const GRAMMAR = `#JSGF V1.0;
grammar sentences;
public <sentences> = (${Object.keys(SENTENCES).join(' | ')})+;
`;

/** The sentences in a text of words alone. */
const written = (heard: string) =>
  Object.entries(SENTENCES)
    .reduce((text, [spoken, sentence]) => text.replaceAll(spoken, `${sentence},`), heard)
    .replace(/,$/, '');

/** The sentence in a WAV file; nothing where the recognizer is not installed, or hears nothing. */
export async function hearSentences(wave: Uint8Array, signal: AbortSignal): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tessary-speech-'));
  const [file, grammar] = [join(folder, 'recording.wav'), join(folder, 'sentences.gram')];
  try {
    await Promise.all([writeFile(file, wave), writeFile(grammar, GRAMMAR)]);
    const options = ['-infile', file, '-jsgf', grammar, '-logfn', join(folder, 'log')];
    const { stdout } = await run(RECOGNIZER, options, { signal, timeout: RECOGNIZER_TIMEOUT_MS });
    return written(stdout.trim().replace(/\s+/g, ' '));
  } catch (error) {
    if (signal.aborted) throw error;
    return '';
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
