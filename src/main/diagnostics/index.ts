/** What helps to find a fault: crash dumps, logs, developer tools, reports. */
export { registerDiagnosticsIpc } from './commands.ts';
export { reportPreviousCrashDumps, startCrashReporter } from './crash-dumps.ts';
