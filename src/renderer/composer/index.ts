export * from './chips.ts';
export * from './editor-text.ts';
export * from './selection.ts';
