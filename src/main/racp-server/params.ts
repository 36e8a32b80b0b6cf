/*
 * Gives a zod schema to each remote operation, so that what arrives is checked and typed in one
 * step. Small pieces for ids, modes, cursors and the request context are built once and then
 * extended by the methods that need them, so a limit changed in a piece changes wherever it is
 * used. The mapped type binds the table to the shared list of operations: one without a schema
 * does not compile.
 */
import * as z from 'zod';
import { PERMISSION_MODES, SESSION_MODES, SESSION_THINKING_LEVELS } from '#shared/chat';
import { RACP_DECISIONS, type RacpMethods, type RacpOperation } from '#shared/racp';
import type { Params } from '#shared/rpc';

/**
 * Lengths from 1 to 512 pass; an empty id fails, as does one of 513 characters.
 */
const id = z.string().min(1).max(512);
const session = z.object({ sessionId: id });
const turn = z.object({ turnId: id });
/**
 * Left out it passes, but null fails, since optional admits undefined only.
 */
const mode = z.enum(SESSION_MODES).optional();
const permissionMode = z.enum(PERMISSION_MODES).optional();
const RacpRequestContextSchema = z.object({ requestId: id, idempotencyKey: id.optional() });
/**
 * The sequence is a whole number from 0: 0 passes, -1 and 1.5 fail.
 */
const RacpCursorSchema = z.object({ epoch: z.string(), sequence: z.int().min(0) });

/** The parameters of each method. Others that a client sends are left out. */
export const PARAMS: {
  /**
   * Only the output type is bound, so session/list may take anything and still yield undefined.
   */
  readonly [Name in RacpOperation]: z.ZodType<Params<RacpMethods, Name>>;
} = {
  'events/subscribe': z.discriminatedUnion('scope', [
    z.object({ scope: z.literal('host'), after: RacpCursorSchema.optional() }),
    session.extend({ scope: z.literal('session'), after: RacpCursorSchema.optional() }),
  ]),
  'session/list': z.unknown().transform(() => undefined),
  'session/get': session,
  'session/attach': session.extend({
    includeSnapshot: z.boolean().optional(),
    arrivingMessageId: z.string().optional(),
  }),
  'session/configure': session.extend({
    mode,
    providerId: z.string().optional(),
    modelId: z.string().optional(),
    thinkingLevel: z.enum(SESSION_THINKING_LEVELS).optional(),
    permissionMode,
  }),
  'session/fork': session.extend({
    title: z.string().optional(),
    throughMessageId: z.string().optional(),
  }),
  'session/rename': session.extend({ title: z.string() }),
  'session/delete': session,
  'session/compact': session,
  'turn/start': session.extend({
    idempotencyKey: id.optional(),
    admission: z.enum(['reject_if_busy', 'queue']).optional(),
    input: z.object({
      text: z.string(),
      attachments: z.array(z.any()).optional(),
      sessionMessageId: id.optional(),
      messageId: id.optional(),
    }),
    context: RacpRequestContextSchema,
  }),
  'turn/stop': turn,
  'turn/interrupt': turn.extend({ queueRests: z.boolean().optional() }),
  'approval/respond': z.object({
    approvalId: id,
    decision: z.enum(RACP_DECISIONS),
    permissionMode,
    context: RacpRequestContextSchema,
  }),
  'input/respond': z.object({
    inputId: id,
    answers: z.array(z.array(z.string()).nullable()),
    context: RacpRequestContextSchema,
  }),
};
