export { Markdown } from './markdown.tsx';
export { type AssistantTurn, buildTranscriptEntries } from './projection/entries.ts';
export {
  turnMessages,
  turnOutputTokens,
  turnResponseDuration,
  turnUsage,
} from './projection/turns.ts';
export { Thread } from './thread.tsx';
