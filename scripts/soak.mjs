// A day with the agent while its programs are killed at random moments, again and again, to find
// what gets lost or doubled. Repeats a run by its seed: node scripts/soak.mjs [RUNS] [FIRST SEED]
// With "sync" in the first place, three devices that share what the user sets up are killed instead;
// with "prompts", somebody writes in the window meanwhile.
import process from 'node:process';
import { runSource } from './run-source.mjs';

const [first = '', ...others] = process.argv.slice(2);
if (['sync', 'prompts'].includes(first)) await runSource(`test/soak/${first}.ts`, others);
else await runSource('test/soak/soak.ts', process.argv.slice(2));
