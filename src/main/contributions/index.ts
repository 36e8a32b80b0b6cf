export * from './contributions.ts';
export type * from './entries.ts';
export * from './speech.ts';
