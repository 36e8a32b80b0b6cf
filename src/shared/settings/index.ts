export * from './appearance.ts';
export type * from './records.ts';
export * from './rules.ts';
export * from './stored.ts';
