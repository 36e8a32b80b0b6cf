/** Crash dumps, logs, developer tools and reports. */

export { reportPreviousCrashDumps, startCrashReporter } from './crash-dumps.ts';
export { registerDiagnosticsIpc } from './requests.ts';
