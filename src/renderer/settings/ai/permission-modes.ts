/** The names of the permission modes that new sessions can begin with. */
export const PERMISSION_MODES = {
  ask: 'settings.permissionModeAsk',
  'accept-edits': 'settings.permissionModeAcceptEdits',
  auto: 'settings.permissionModeAuto',
} as const;
