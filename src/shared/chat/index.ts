export { compactionMarkFromRecord } from './compaction.ts';
export * from './events.ts';
export { applyMessageUpdate } from './message-update.ts';
export * from './modes.ts';
export type * from './prompts.ts';
export type * from './records.ts';
export { addUsage } from './usage.ts';
