/** The user's settings, and how they are kept equal on several devices. */
export { registerConfigSyncIpc } from './config-sync.ts';
export { createSettingsFollower, type FollowSettings } from './follow.ts';
export { registerInstructionIpc } from './instructions.ts';
export { registerSettingsIpc } from './settings.ts';
