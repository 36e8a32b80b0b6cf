export { ChatWidthHandles } from './chat-width-handles.tsx';
export { SessionPane } from './lazy-session-pane.ts';
export { DiskVideo, isVideoReference, Markdown } from './markdown/index.ts';
export { formatMinutesSeconds } from './projection/durations.ts';
export { type AssistantTurn, buildTranscriptEntries } from './projection/entries.ts';
export { toolUsageByName } from './projection/tool-usage.ts';
export {
  turnMessages,
  turnOutputTokens,
  turnResponseDuration,
  turnUsage,
} from './projection/turns.ts';
export { findTextHits } from './search/find-text-hits.ts';
export { SessionSearchStore } from './search/session-search-store.ts';
export { TranscriptSession } from './session.ts';
export { SubagentTranscriptTab } from './subagent-transcript.tsx';
export { FileDiffCard, FilePath, ReviewChangeCard } from './tools/index.ts';
export { ConversationTopBar } from './top-bar.tsx';
