export * from './protocols.ts';
export * from './settings.ts';
