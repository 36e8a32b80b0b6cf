export { isSvgAttachment, SVG_MIME_TYPE } from './attachments.ts';
export { inCallOrder } from './call-order.ts';
export { compactionMarkFromRecord } from './compaction.ts';
export * from './events.ts';
export { type HostedSearchRound, hostedSearchRounds } from './hosted-search.ts';
export {
  applyMessageUpdate,
  mergeMessageUpdateEvents,
  mergeQueuedMessageUpdates,
} from './message-update.ts';
export * from './modes.ts';
export type * from './prompts.ts';
export type * from './records.ts';
export { saysApproved, submissionText } from './submission.ts';
export {
  callMembers,
  cutOffResult,
  endedToolRow,
  interruptedToolRow,
  type ToolStart,
} from './tool-row.ts';
export { addUsage } from './usage.ts';
export { hasText, hasVisibleContent, isAnswer, saysNothing } from './visible.ts';
