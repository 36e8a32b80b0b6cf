/**
 * The purpose of a session's agent: to act, to write a plan first, or to propose a goal. The composer
 * goes through them in this order.
 */
export const SESSION_MODES = ['agent', 'plan', 'goal'] as const;
export type SessionMode = (typeof SESSION_MODES)[number];

/** The two things that a planning session submits for approval. */
export type ProposalKind = 'plan' | 'goal';

/** The modes of permission, from the least that the agent may do unasked to the most. */
export const PERMISSION_MODES = ['ask', 'accept-edits', 'auto'] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

/** A subagent may also do what its parent may. */
export const SUBAGENT_PERMISSIONS = ['inherit', ...PERMISSION_MODES] as const;

/** How much a model thinks, in rising order. "off" and "none" are two different levels. */
export const THINKING_LEVELS = [
  'off',
  'none',
  'minimal',
  'low',
  'medium',
  'high',
  'xhigh',
  'max',
  'ultra',
] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** "omit" sends the model no thinking setting at all. */
export const SESSION_THINKING_LEVELS = [...THINKING_LEVELS, 'omit'] as const;
export type SessionThinkingLevel = (typeof SESSION_THINKING_LEVELS)[number];
export const SUBAGENT_THINKING_LEVELS = SESSION_THINKING_LEVELS;

/** Stored sessions may still say "chat", the older name of "plan". */
export function normalizeMode(value: unknown, fallback: SessionMode = 'agent'): SessionMode {
  if (value === 'agent' || value === 'goal') return value;
  return value === 'plan' || value === 'chat' ? 'plan' : fallback;
}

export function normalizeProposalKind(
  value: unknown,
  fallback: ProposalKind = 'plan',
): ProposalKind {
  return value === 'goal' || value === 'plan' ? value : fallback;
}

export function isGlobalPermissionMode(value: unknown): value is PermissionMode {
  return PERMISSION_MODES.includes(value as PermissionMode);
}

/** The one that allows less; anything else than a mode leaves the decision to the other. */
export function stricterPermission(left: unknown, right: unknown): PermissionMode | undefined {
  return PERMISSION_MODES.find((mode) => mode === left || mode === right);
}

export function normalizeGlobalPermissionMode(
  value: unknown,
  fallback: PermissionMode = 'ask',
): PermissionMode {
  return isGlobalPermissionMode(value) ? value : fallback;
}

/** The kind of proposal that a session in the mode submits; null for one that acts. */
export function proposalKindForMode(mode: SessionMode): ProposalKind | null {
  return mode === 'agent' ? null : mode;
}
