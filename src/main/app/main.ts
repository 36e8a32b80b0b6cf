// The entry of the main process: chooses the layer that drives the desktop, and starts.
import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { createShell } from '#platform/chromium';
import { createApplication } from './application.ts';
import { programsFolder } from './folders.ts';

const programs = programsFolder(fileURLToPath(import.meta.url));
const application = createApplication({
  shell: createShell({
    applicationPath: programs,
    resourcesPath: join(programs, '..', 'resources'),
  }),
  programs,
  env: process.env,
});
await application.start();
