/** What pages ask of the application as a whole. */
export { registerAppIpc } from './commands.ts';
export { registerDiagnosticsIpc } from './diagnostics.ts';
export { createSafeOpenExternal } from './external.ts';
