import type { JsonRecord } from '#shared/values';

/**
 * The interface for extensions of the agent. The extension's module exports a function as default,
 * which is called once with this object and registers its tools, commands and hooks:
 *
 * ```ts
 * export default function (agent: ExtensionApi) {
 *   agent.registerTool({
 *     name: 'Weather',
 *     description: 'Tells the weather of a place.',
 *     parameters: { type: 'object', properties: { place: { type: 'string' } } },
 *     run: async ({ place }) => `Sunny in ${place}`,
 *   });
 * }
 * ```
 */
export interface ExtensionApi {
  /** The session that the extension was loaded for, and its project. */
  readonly sessionId: string;
  readonly projectPath: string | undefined;
  /** Gives the agent a tool. The user is asked before it runs, as for commands. */
  registerTool(tool: ExtensionTool): void;
  /** Gives the user a slash command. */
  registerCommand(command: ExtensionSlashCommand): void;
  /** Puts a prompt into the session's queue. */
  sendPrompt(content: string): Promise<void>;
  readonly ui: ExtensionUi;
}

export interface ExtensionTool {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters?: JsonRecord;
  /** Answers what the model reads. The signal ends it when the user stops the turn. */
  run(args: JsonRecord, context: { signal: AbortSignal }): Promise<string> | string;
}

export interface ExtensionSlashCommand {
  /** Without the slash. */
  name: string;
  description?: string;
  /** Gets what the user typed after the name. */
  run(args: string): Promise<void> | void;
}

export interface ExtensionUi {
  notify(message: string, level?: 'info' | 'warning' | 'error'): Promise<void>;
  /** A short text below the session; an empty one takes it away. */
  setStatus(key: string, text: string): Promise<void>;
  confirm(title: string, message: string): Promise<boolean>;
  /** Nothing when the user dismissed the question; so for `input`. */
  select(title: string, options: string[]): Promise<string | undefined>;
  input(title: string, placeholder?: string): Promise<string | undefined>;
}
