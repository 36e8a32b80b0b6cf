// Runs a benchmark of test/bench by its name, on freshly built programs: node scripts/bench.mjs appends
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import process from 'node:process';
import { runSource } from './run-source.mjs';
import { giveUp, projectRoot } from './runtime.mjs';

const [name, ...args] = process.argv.slice(2);
const programs = readdirSync(join(projectRoot, 'test/bench')).map((file) => basename(file, '.ts'));
// The parts of benchmarks that run in the page, such as "page-store" of "store".
const parts = programs.map((program) => `page-${program}`);
const names = programs.filter((program) => !parts.includes(program));
if (!names.includes(name)) giveUp(`Name a benchmark: ${names.join(', ')}.`);
await runSource(`test/bench/${name}.ts`, args);
