// Runs a benchmark of test/bench by its name, on freshly built programs: node scripts/bench.mjs appends
import process from 'node:process';
import { runSource } from './run-source.mjs';

const [name, ...args] = process.argv.slice(2);
if (!name) throw new Error('Name a benchmark of test/bench, such as "appends".');
await runSource(`test/bench/${name}.ts`, args);
