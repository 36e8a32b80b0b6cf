export { followArrivals } from './arrivals.ts';
export { createSettingsFollower, type FollowSettings } from './follow.ts';
export { registerInstructionIpc } from './instruction-requests.ts';
export { registerSettingsIpc } from './requests.ts';
export { registerConfigSyncIpc } from './sync-requests.ts';
