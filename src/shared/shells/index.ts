export { isCommandShellCatalog } from './catalog.ts';
export * from './shells.ts';
