/*
 * Zod schemas for requests about items that are kept globally or in a project; placeOf turns the
 * loose members level and projectPath into one Place, which moving does by itself, while users of
 * itemAt and enabling call placeOf themselves.
 */
import * as z from 'zod';
import { GLOBAL_SCOPE, type Place, resolveScope } from '#shared/projects';
import { id } from '../server/params.ts';

/** The members that say where something is kept. */
export const placed = {
  level: z.enum(['global', 'project']).nullish(),
  projectPath: z.string().nullish(),
};

/**
 * A projectPath that comes without the level 'project' is dropped.
 */
export const placeOf = ({
  level,
  projectPath,
}: {
  level?: Place['level'] | null;
  projectPath?: string | null;
}): Place => (level === 'project' ? { level, projectPath: projectPath ?? undefined } : {});

const place = z.object(placed).transform(placeOf);

export const itemAt = z.object({ id, ...placed });
export const enabling = itemAt.extend({ enabled: z.boolean() });
export const scope = z.unknown().transform((given) => resolveScope(given ?? GLOBAL_SCOPE));
export const scoping = z.object({ id, scope });
export const moving = z.object({ id, from: place, to: place });
export const inProject = z.object({ projectPath: z.string().nullish() });
