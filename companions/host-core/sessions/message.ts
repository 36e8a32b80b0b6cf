import * as z from 'zod';
import type { TranscriptMessage } from '#shared/chat';

/**
 * A message as it comes in. Members that only its reader understands are kept as they are; a
 * message of another tool may lack its status.
 */
export const transcriptMessage = z
  .looseObject({
    id: z.string().min(1).max(512),
    role: z.enum(['user', 'assistant', 'tool']),
    content: z.string(),
    createdAt: z.string().min(1),
    status: z.enum(['streaming', 'complete', 'error', 'aborted']).default('complete'),
    turnId: z.string().optional(),
    parentToolCallId: z.string().optional(),
    revisionRootId: z.string().optional(),
    activeRevision: z.number().int().optional(),
  })
  // How its turn ended is told anew to each reader.
  .transform(({ turnEnd: _, ...message }): TranscriptMessage => message);
