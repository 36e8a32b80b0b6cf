/** What is left of processes that crashed. */
export { reportPreviousCrashDumps, startCrashReporter } from './crash-dumps.ts';
