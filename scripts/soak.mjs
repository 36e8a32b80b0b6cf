// A day with the agent while its programs are killed at random moments, again and again, to find
// what gets lost or doubled. Repeats a run by its seed: node scripts/soak.mjs [RUNS] [FIRST SEED]
import process from 'node:process';
import { runSource } from './run-source.mjs';

await runSource('test/soak/soak.ts', process.argv.slice(2));
