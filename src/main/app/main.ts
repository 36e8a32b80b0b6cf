// The entry of the main process: chooses the layer that drives the desktop, and starts.
import { dirname } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { createShell } from '#platform/chromium';
import { startApplication } from './application.ts';

const programs = dirname(dirname(fileURLToPath(import.meta.url)));
await startApplication({
  shell: createShell({ applicationPath: programs }),
  programs,
  env: process.env,
});
