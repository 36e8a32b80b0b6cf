#!/usr/bin/env node
// The command "wexa-plugin", with which authors check and pack their plugins.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import process from 'node:process';
import { ensureBuilt } from './build.mjs';
import { ensurePackages } from './prepare.mjs';
import { projectRoot, runtime } from './runtime.mjs';

await ensurePackages();
await ensureBuilt();
const program = join(projectRoot, 'dist/commands/wexa-plugin.mjs');
const { status } = spawnSync(runtime(), [program, ...process.argv.slice(2)], { stdio: 'inherit' });
process.exitCode = status ?? 1;
