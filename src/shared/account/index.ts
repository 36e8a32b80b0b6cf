export * from './access.ts';
export type * from './billing.ts';
export type * from './keys.ts';
export type * from './snapshot.ts';
export * from './storage.ts';
