import * as z from 'zod';
import { normalizeMode, PERMISSION_MODES, SESSION_THINKING_LEVELS } from '#shared/chat';

/** The checks that many methods share. Absent members may also come as null. */

export const id = z.string().trim().min(1).max(512);

export const filledText = z.string().trim().min(1);

/** Older sessions say "chat" for "plan". */
export const sessionMode = z
  .enum(['agent', 'plan', 'goal', 'chat'])
  .transform((mode) => normalizeMode(mode));
export const proposalKind = z.enum(['plan', 'goal']);
export const permissionMode = z.enum(PERMISSION_MODES);
export const thinkingLevel = z.enum(SESSION_THINKING_LEVELS);

export const count = z.number().int().min(0);
export const limit = z.number().int().min(1);

/** A member that may be absent, null or blank; all three read as absent. */
export const optionalText = z
  .string()
  .nullish()
  .transform((value) => value?.trim() || undefined);
