export * from './access.ts';
export * from './billing.ts';
export * from './keys.ts';
export type * from './snapshot.ts';
export * from './storage.ts';
