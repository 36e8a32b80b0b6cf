/*
 * Completes a partly filled request and inserts it as a session row. Mode, permission mode and
 * thinking level fall back to the settings, which are read anew on each call, while an absent
 * provider or model is stored as null. The planning state cannot be given, as it follows from the
 * mode.
 */
import { randomUUID } from 'node:crypto';
import {
  normalizeGlobalPermissionMode,
  normalizeMode,
  type PermissionMode,
  type PlanningState,
  type SessionMode,
  type SessionThinkingLevel,
} from '#shared/chat';
import type { Core } from '../core.ts';
import type { Projects } from '../projects/projects.ts';
import type { SettingsStore } from '../settings/settings.ts';
import type { SessionRow, Sessions } from './sessions.ts';

export interface NewSession {
  /** A new id when absent. */
  id?: string;
  title?: string;
  mode?: SessionMode;
  permissionMode?: PermissionMode;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: SessionThinkingLevel;
  projectPath?: string;
  source?: string;
  createdAt?: string;
  updatedAt?: string;
}

/** Makes a session; what is not given comes from the user's settings. */
export type CreateSession = (session: NewSession) => SessionRow;

const UNTITLED = 'New task';

/** A session in one of the planning modes plans from the start. */
export const planningStateOf = (mode: SessionMode): PlanningState =>
  mode === 'agent' ? 'inactive' : 'planning';

export function createSessionFactory(
  { now }: Core,
  {
    sessions,
    projects,
    settings,
  }: { sessions: Sessions; projects: Projects; settings: Pick<SettingsStore, 'read'> },
): CreateSession {
  return (given) => {
    const { defaultMode, defaultPermissionMode, defaultThinkingLevel } = settings.read();
    // Normalised first, because `planningStateOf` takes any mode but 'agent' for planning: 'plan'
    // and 'goal' both give 'planning'.
    const mode = normalizeMode(given.mode ?? defaultMode);
    // Taken once, so that a session given no times has the same `createdAt` and `updatedAt`. If
    // only `createdAt` is given, `updatedAt` takes that value too.
    const createdAt = given.createdAt ?? now().toISOString();
    return sessions.insert({
      id: given.id ?? randomUUID(),
      title: given.title?.trim() || UNTITLED,
      project: given.projectPath ? projects.ensure(given.projectPath).id : null,
      mode,
      permissionMode: normalizeGlobalPermissionMode(given.permissionMode ?? defaultPermissionMode),
      planningState: planningStateOf(mode),
      providerId: given.providerId ?? null,
      modelId: given.modelId ?? null,
      thinkingLevel: given.thinkingLevel ?? defaultThinkingLevel ?? null,
      source: given.source ?? 'desktop',
      createdAt,
      updatedAt: given.updatedAt ?? createdAt,
    });
  };
}
