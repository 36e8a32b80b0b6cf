import { readStoredText, writeStoredText } from '#renderer/store';
import {
  PERMISSION_MODES,
  type PermissionMode,
  SESSION_MODES,
  type SessionMode,
} from '#shared/chat';
import type { TextKey } from '#shared/texts';

export const MODE_LABELS: Record<SessionMode, TextKey> = {
  agent: 'settings.modeAgent',
  plan: 'settings.modePlan',
  goal: 'settings.modeGoal',
};

/** The mode behind this one; the first again after the last, and for a mode that is none. */
export function nextMode(mode: SessionMode): SessionMode {
  return SESSION_MODES[SESSION_MODES.indexOf(mode) + 1] ?? 'agent';
}

export const PERMISSION_LABELS: Record<PermissionMode | 'inherit', TextKey> = {
  inherit: 'chat.permissionInherit',
  ask: 'chat.permissionAsk',
  'accept-edits': 'chat.permissionAcceptEdits',
  auto: 'chat.permissionAuto',
};

const PLAN_APPROVAL_KEY = 'wexa.desktop.planApprovalMode';

/** How an approved plan is carried out unless the user says otherwise. */
export const PLAN_APPROVAL_DEFAULT_MODE: PermissionMode = 'ask';

/** The permission mode that the user chose for the last plan. */
export function loadPlanApprovalMode(): PermissionMode {
  const stored = readStoredText(PLAN_APPROVAL_KEY);
  return PERMISSION_MODES.find((mode) => mode === stored) ?? PLAN_APPROVAL_DEFAULT_MODE;
}

export function savePlanApprovalMode(mode: PermissionMode): void {
  writeStoredText(PLAN_APPROVAL_KEY, mode);
}
