import * as z from 'zod';
import { CodedError } from '#shared/errors';
import {
  ignoredArguments,
  refusedArguments,
  type ToolDefinition,
  type ToolPicture,
  type ToolResultDetails,
} from '#shared/host';
import type { CommandShellOption } from '#shared/shells';
import { type HostCoreTool, TOOLS } from '#shared/tools';
import { type JsonRecord, record } from '#shared/values';
import type { Place } from './files/places.ts';
import type { ToolSession } from './ports.ts';

/** One tool of the agent. */
export interface Tool {
  readonly name: HostCoreTool;
  /** The tool's description for the model; `shell` is the one that commands will run in. */
  define(shell: CommandShellOption | null): ToolDefinition;
  /**
   * Checks a call as far as that needs no permission, and throws a `CodedError` for the model
   * when it cannot work. Nothing is changed before `run`.
   */
  prepare(args: unknown, caller: Caller): Promise<PreparedCall>;
}

export interface Caller {
  session: ToolSession;
  sessionId: string;
  toolCallId: string;
  memory?: string;
  /** Limit of the run itself, when the caller set one. */
  timeoutMs?: number;
  /** Id of the shell that the command is written for. */
  commandShell?: string;
  /** Whether the model can be answered with pictures. */
  supportsVision?: boolean;
}

export interface PreparedCall {
  access: Access;
  run(signal: AbortSignal): Promise<ToolOutput>;
}

/** The effect of a call, as far as a permission depends on it. */
export type Access =
  | { kind: 'read'; place: Place }
  /** `effect` tells what becomes of the whole file, as far as that is known. */
  | { kind: 'write'; place: Place; effect?: 'makes' | 'replaces' | undefined }
  /** Anything at all: a command, or a tool that runs elsewhere. */
  | { kind: 'run'; command?: string };

export interface ToolOutput {
  content: string;
  pictures?: ToolPicture[];
  details?: ToolResultDetails;
  /** Set when the work was done but came to a bad end, such as a command's exit code. */
  errorCode?: string;
}

interface ToolSource<Arguments extends z.ZodObject> {
  name: HostCoreTool;
  /** Told to the model, and held against what it sends. */
  arguments: Arguments;
  /**
   * Arguments of similar tools, for which a call without them does harm, each with what to do instead.
   * Their names are in small letters alone, however models write them.
   */
  mistaken?: Readonly<Record<string, string>>;
  describe(shell: CommandShellOption | null): string;
  prepare(args: z.output<Arguments>, caller: Caller): Promise<PreparedCall>;
}

/** Models write null for what they leave out. */
const given = (args: unknown) =>
  Object.fromEntries(Object.entries(record(args) ?? {}).filter(([, value]) => value !== null));

export function createTool<Arguments extends z.ZodObject>(source: ToolSource<Arguments>): Tool {
  const schema: JsonRecord = z.toJSONSchema(source.arguments, { io: 'input' });
  const { $schema: _, ...parameters } = schema;
  return {
    name: source.name,
    define: (shell) => ({
      name: source.name,
      description: source.describe(shell),
      parameters,
      risk: TOOLS[source.name].risk,
    }),
    async prepare(args, caller) {
      const call = {
        tool: source.name,
        known: Object.keys(source.arguments.shape),
        given: given(args),
      };
      const parsed = source.arguments.safeParse(call.given);
      if (!parsed.success) {
        throw new CodedError('INVALID_ARGUMENT', refusedArguments(call, parsed.error.issues));
      }
      for (const [name, value] of Object.entries(call.given)) {
        const advice = source.mistaken?.[name.replaceAll('_', '').toLowerCase()];
        if (!value || !advice || call.known.includes(name)) continue;
        const refusal = `${source.name} does not know \`${name}\`. ${advice}`;
        throw new CodedError('INVALID_ARGUMENT', refusal);
      }
      const prepared = await source.prepare(parsed.data, caller);
      const ignored = ignoredArguments(call);
      if (!ignored) return prepared;
      return {
        ...prepared,
        async run(signal) {
          const output = await prepared.run(signal);
          return { ...output, content: `${ignored}\n${output.content}` };
        },
      };
    },
  };
}

/** A whole number. Texts that hold one count too, since models send them now and then. */
export const wholeNumber = (minimum: number, maximum: number) =>
  z.coerce.number().int().min(minimum).max(maximum);

/** The argument by which every file tool names its file or folder. */
export const pathArgument = (description: string) => z.string().trim().min(1).describe(description);
