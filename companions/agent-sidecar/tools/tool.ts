import * as z from 'zod';
import { CodedError, ErrorCodes } from '#shared/errors';
import { ignoredArguments, refusedArguments } from '#shared/host';
import { type SidecarTool, TOOLS, type ToolFacts } from '#shared/tools';
import type { JsonRecord } from '#shared/values';
import type { ConversationImage } from '../pictures/kept.ts';

/** One call of a tool, as the tool sees it. */
export interface ToolContext {
  toolCallId: string;
  /** Whether the model that calls can look at pictures. */
  supportsVision: boolean;
  signal: AbortSignal;
  /** Aborted when the user writes a message, or wants the turn to stop. What works goes on. */
  interrupted: AbortSignal;
  /** Shows what there is so far. */
  update(partial: ToolOutcome): void;
}

export interface ToolOutcome {
  /** The text for the model. */
  text: string;
  /** Pictures for the model. */
  pictures?: ConversationImage[];
  isError?: boolean;
  errorCode?: string;
  /** Details for the transcript. */
  details?: unknown;
  /** The turn is over with this call: the next word is the user's. */
  endsTurn?: boolean;
}

export interface AgentTool {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: JsonRecord;
  facts: ToolFacts;
  run(args: JsonRecord, context: ToolContext): Promise<ToolOutcome>;
}

export interface ExtensionTool extends AgentTool {
  /** The name that tells the user whose it is. */
  askedAs: string;
}

/** The form in which results reach the transcript. */
export function resultRecord({
  text,
  pictures = [],
  isError,
  errorCode,
  details,
}: ToolOutcome): JsonRecord {
  const shown = details ?? (isError ? { error: text, code: errorCode } : undefined);
  return {
    content: [{ type: 'text', text }, ...pictures.map(({ file }) => ({ type: 'picture', file }))],
    ...(shown === undefined ? {} : { details: shown }),
    ...(errorCode ? { errorCode } : {}),
  };
}

/** The arguments of a tool as the model is told of them. */
export function schemaOf(shape: z.ZodRawShape): JsonRecord {
  const { $schema: _, ...schema } = z.toJSONSchema(z.object(shape), { io: 'input' });
  return schema;
}

interface ToolSource<Arguments extends z.ZodObject> {
  name: SidecarTool;
  description: string;
  /** Told to the model, and held against what it sends. */
  arguments: Arguments;
  run(args: z.output<Arguments>, context: ToolContext): Promise<ToolOutcome>;
}

/** A tool of the agent itself, with its arguments checked. */
export function defineTool<Arguments extends z.ZodObject>(
  source: ToolSource<Arguments>,
): AgentTool {
  return {
    name: source.name,
    description: source.description,
    parameters: schemaOf(source.arguments.shape),
    facts: TOOLS[source.name],
    async run(args, context) {
      // Models write null for what they leave out.
      const given = Object.fromEntries(Object.entries(args).filter(([, value]) => value !== null));
      const call = { tool: source.name, known: Object.keys(source.arguments.shape), given };
      const parsed = source.arguments.safeParse(given);
      if (!parsed.success) {
        const refusal = refusedArguments(call, parsed.error.issues);
        throw new CodedError(ErrorCodes.INVALID_ARGUMENT, refusal);
      }
      const outcome = await source.run(parsed.data, context);
      const ignored = ignoredArguments(call);
      return ignored ? { ...outcome, text: `${ignored}\n${outcome.text}` } : outcome;
    },
  };
}
