import * as z from 'zod';
import { SUBAGENT_PERMISSIONS } from '#shared/chat';

const MAX_TIMER_MS = 2 ** 31 - 1;

/** "inherit" leaves the decision to the session; what isn't understood allows the least. */
const turnPermission = z
  .enum(SUBAGENT_PERMISSIONS)
  .transform((mode) => (mode === 'inherit' ? undefined : mode))
  .optional()
  .catch('ask');

/** A tool call as it arrives. */
export const callSchema = z.object({
  sessionId: z.string().min(1),
  toolCallId: z.string().min(1),
  toolName: z.string().min(1),
  args: z.unknown(),
  turnId: z.string().optional(),
  mode: z.enum(['agent', 'plan', 'goal']).optional(),
  permissionMode: turnPermission,
  timeoutMs: z
    .number()
    .positive()
    .transform((limit) => Math.min(Math.ceil(limit), MAX_TIMER_MS))
    .optional()
    .catch(undefined),
  commandShell: z.string().optional(),
  memory: z.string().optional(),
  supportsVision: z.boolean().optional().catch(undefined),
});

export type Call = z.output<typeof callSchema>;
