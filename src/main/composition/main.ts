// The entry of the main process where it runs from its sources.
import { createShell } from '#platform/chromium';
import { openApplication } from './open.ts';

await openApplication({ createShell, isPackaged: false });
