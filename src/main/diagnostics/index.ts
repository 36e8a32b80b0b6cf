/** What helps to find a fault: crash dumps, logs, developer tools, reports. */

export { reportPreviousCrashDumps, startCrashReporter } from './crash-dumps.ts';
export { registerDiagnosticsIpc } from './requests.ts';
