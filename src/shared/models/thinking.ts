import {
  SESSION_THINKING_LEVELS,
  type SessionThinkingLevel,
  THINKING_LEVELS,
  type ThinkingLevel,
} from '#shared/chat';

type Levels = readonly SessionThinkingLevel[] | null | undefined;

export function isSessionThinkingLevel(value: unknown): value is SessionThinkingLevel {
  return SESSION_THINKING_LEVELS.includes(value as SessionThinkingLevel);
}

/** A level from outside; what is none means "off". */
export function normalizeThinkingLevel(value: unknown): SessionThinkingLevel {
  return isSessionThinkingLevel(value) ? value : 'off';
}

/** For readers that know no "omit". */
export function canonicalThinkingLevel(level: SessionThinkingLevel): ThinkingLevel {
  return level === 'omit' ? 'off' : level;
}

function offersThinking(levels: Levels): boolean {
  return (levels ?? []).some((level) => level !== 'off');
}

/** The choices for a binding's default. */
export function thinkingLevelChoices(levels: Levels): SessionThinkingLevel[] {
  if (!levels?.length) return ['off'];
  return offersThinking(levels) ? ['omit', ...levels] : [...levels];
}

/** The composer's choices for the session's model. */
export function sessionThinkingLevelOptions(levels: Levels): SessionThinkingLevel[] {
  return levels?.length ? ['omit', ...levels] : ['off'];
}

/** The chosen level where it is offered, else the first one of the model. */
export function pickThinkingLevel(
  chosen: SessionThinkingLevel | null | undefined,
  levels: Levels,
): SessionThinkingLevel | null {
  if (chosen && thinkingLevelChoices(levels).includes(chosen)) return chosen;
  return levels?.[0] ?? null;
}

export function highestThinkingLevel(levels: Levels): ThinkingLevel {
  return THINKING_LEVELS.findLast((level) => levels?.includes(level)) ?? 'off';
}

/** The level itself, else the next one up that the model has, else the next one down. */
export function nearestThinkingLevel(requested: SessionThinkingLevel, levels: Levels) {
  const place = THINKING_LEVELS.indexOf(requested as ThinkingLevel);
  const isListed = (level: ThinkingLevel) => levels?.includes(level);
  return (
    THINKING_LEVELS.slice(Math.max(place, 0)).find(isListed) ??
    THINKING_LEVELS.slice(0, Math.max(place, 0)).findLast(isListed) ??
    'off'
  );
}

interface ThinkingBinding {
  thinkingLevels?: readonly ThinkingLevel[];
  defaultThinkingLevel?: SessionThinkingLevel | null;
}

/** The level that a model starts with; `levels` are those of its provider. */
export function resolveDefaultThinkingLevel(
  binding: ThinkingBinding,
  levels: Levels,
): SessionThinkingLevel {
  const offered = binding.thinkingLevels ?? levels;
  const level = binding.defaultThinkingLevel;
  if (!level) return highestThinkingLevel(offered);
  if (level === 'omit') return offersThinking(offered) ? 'omit' : 'off';
  return nearestThinkingLevel(level, offered);
}

/** The level that a model starts with; "off" for one that says nothing of its default. */
export function resolveDefaultThinkingLevelOrOff(
  binding: ThinkingBinding,
  levels: Levels,
): SessionThinkingLevel {
  return binding.defaultThinkingLevel ? resolveDefaultThinkingLevel(binding, levels) : 'off';
}

/** Without repeats, in rising order. */
export function sortThinkingLevels(levels: readonly ThinkingLevel[]): ThinkingLevel[] {
  return [...new Set(levels)].sort(
    (left, right) => THINKING_LEVELS.indexOf(left) - THINKING_LEVELS.indexOf(right),
  );
}

export interface ThinkingCapabilities {
  supportsReasoning: boolean;
  supportedThinkingLevels: ThinkingLevel[];
}

/** The level that is really sent to a model. */
export function clampThinkingLevel(
  { supportsReasoning, supportedThinkingLevels }: ThinkingCapabilities,
  level: SessionThinkingLevel,
): SessionThinkingLevel {
  if (!supportsReasoning) return 'off';
  return level === 'omit' ? 'omit' : nearestThinkingLevel(level, supportedThinkingLevels);
}
