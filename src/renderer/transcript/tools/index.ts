/*
 * The agent's steps, as rows of the conversation. They stand in a column whose text begins on the
 * text line, and draw into the margin before it. Running rows carry the attribute `data-lit`: from
 * the first to the last of these the rule is lit.
 */
export {
  activitySummary,
  isThinkingPlaceholder,
  normalizeThinkingDisplayMode,
  type ThinkingDisplayMode,
  turnTimeSpan,
} from './activity.ts';
export { ActivityGroup } from './activity-group.tsx';
export { AssistantErrorBlock } from './assistant-error.tsx';
export { type DelegationStatuses, delegationStatuses, delegationTimings } from './delegations.ts';
export {
  CollapseRail,
  DisclosureStateProvider,
  DisclosureVisibilityScope,
  disclosureKey,
  useDisclosure,
} from './disclosure.tsx';
export { FilePath } from './file-path.tsx';
export { isMediaCall } from './generated-image-list.ts';
export { GeneratedImages } from './generated-images.tsx';
export { ToolPermissionCard } from './permission-card.tsx';
export { FileDiffCard, ReviewChangeCard } from './review-change.tsx';
export { SubagentSteps } from './tool-row.tsx';
export { TurnChanges } from './turn-changes.tsx';
export { TurnOutcomeCard } from './turn-outcome-card.tsx';
