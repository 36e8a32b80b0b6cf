// The entry of the main process: chooses the layer that drives the desktop, and starts.
import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { createShell } from '#platform/chromium';
import { createApplication } from './application.ts';
import { automationOf } from './automation.ts';
import { programsFolder } from './folders.ts';

const programs = programsFolder(fileURLToPath(import.meta.url));
const resourcesPath = join(programs, '..', 'resources');
const shell = createShell({
  applicationPath: programs,
  resourcesPath,
  iconPath: join(resourcesPath, 'icons', 'icon.png'),
});
// Whoever started this process has to learn of an application that could not even be built.
process.exitCode = 1;
const application = createApplication({ shell, programs, env: process.env });
process.exitCode = 0;
const automation = automationOf(process.env);

// From a terminal that is left, or a system that shuts down.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, application.quitNow);

await application.start((report) => {
  automation?.(application, report)
    .catch((error) => console.error(error))
    .finally(() => shell.application.quit());
});
