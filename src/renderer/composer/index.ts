export * from './chips.ts';
export * from './editor-text.ts';
export * from './icons.tsx';
export * from './selection.ts';
