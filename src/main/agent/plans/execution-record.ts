import * as z from 'zod';
import { PERMISSION_MODES, type PlanExecution } from '#shared/chat';

const planExecution = z.object({
  id: z.string().min(1),
  proposalId: z.string(),
  sessionId: z.string().min(1),
  /** Rows from before there were goals have none. */
  kind: z.enum(['plan', 'goal']).default('plan'),
  plan: z.string(),
  title: z.string(),
  question: z.string(),
  artifact: z.object({ relativePath: z.string(), sha256: z.string(), sizeBytes: z.number() }),
  targetPermissionMode: z.enum(PERMISSION_MODES),
  state: z.enum(['queued', 'running', 'completed', 'interrupted']).catch('queued'),
});

/** An execution as host-core tells it; nothing for a row that is not whole. */
export function planExecutionFromUnknown(value: unknown): PlanExecution | null {
  return planExecution.safeParse(value).data ?? null;
}
