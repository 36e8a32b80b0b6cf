export type * from './call.ts';
export * from './lines.ts';
export * from './timeouts.ts';
export { weightOf } from './weight.ts';
