export { isCommandShellCatalog } from './catalog.ts';
export * from './shells.ts';
export { windowsProgram } from './windows-programs.ts';
