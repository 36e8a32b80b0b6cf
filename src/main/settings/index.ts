export { createSettingsFollower, type FollowSettings } from './follow.ts';
export { registerInstructionIpc } from './instructions.ts';
export { registerSettingsIpc } from './settings.ts';
