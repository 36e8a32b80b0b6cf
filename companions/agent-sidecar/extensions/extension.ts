/*
 * Runs one plugin module inside the agent's process and keeps what it registers. `load` imports
 * the module and calls its function with an API object, whose `registerTool` and `registerCommand`
 * fill the maps that the getters read out. Failures of loading, of registration and of commands
 * become diagnostics instead of exceptions. Prompts and questions to the user go out through the
 * session's `host`.
 */
import { stat } from 'node:fs/promises';
import { sep } from 'node:path';
import { locatedMessage } from '#shared/errors';
import { extensionToolName } from '#shared/plugins';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiRequest,
  LaunchExtension,
} from '#shared/sidecar';
import { factsOf } from '#shared/tools';
import { optionalText, record } from '#shared/values';
import type { HostCall } from '../protocol/host.ts';
import type { ExtensionTool } from '../tools/tool.ts';
import type { ExtensionApi, ExtensionSlashCommand, ExtensionUi } from './api.ts';

export interface ExtensionSession {
  sessionId: string;
  projectPath?: string;
  host: HostCall;
  /** Told when something went wrong after the loading. */
  changed(): void;
}

/**
 * Letters, digits, underscore and hyphen, 1 to 64 of them: `find_user-2` passes, while an empty
 * name, `a b` and `/go` do not.
 */
const NAME = /^[\w-]{1,64}$/;

/** The time of the file's last change, by which a new version is told from the loaded one. */
export async function versionOf({ entry }: LaunchExtension): Promise<number> {
  // A file that cannot be read has version 0. While it stays away, 0 equals 0 and
  // `Extensions.update` does not load it again; once it is back, its time differs and it is
  // loaded.
  return (await stat(entry).catch(() => undefined))?.mtimeMs ?? 0;
}

/** One module of a plugin that runs inside the agent, and what it has registered. */
export class Extension {
  readonly tools = new Map<string, ExtensionTool>();
  private readonly commands = new Map<string, ExtensionSlashCommand>();
  private readonly diagnostics = new Map<string, ExtensionDiagnostic>();
  /**
   * Set only while loading. A command that fails later adds a problem but leaves the state at
   * `loaded`.
   */
  private failed = false;

  /**
   * Private, so that nobody outside gets an extension whose module has not run yet.
   */
  private constructor(
    private readonly spec: LaunchExtension,
    readonly version: number,
    private readonly session: ExtensionSession,
  ) {}

  /** Never fails: what goes wrong stands in the report and the problems. */
  static async load(spec: LaunchExtension, session: ExtensionSession): Promise<Extension> {
    // The version is taken before the module is read. If the file changes in between, the older
    // time is kept, and the next update sees a difference and loads again.
    const extension = new Extension(spec, await versionOf(spec), session);
    await extension.run();
    return extension;
  }

  get report(): ExtensionLoadReport {
    // After an error in the factory, the names that it had registered by then are still listed,
    // beside the state `error`.
    return {
      extensionId: this.spec.id,
      state: this.failed ? 'error' : 'loaded',
      toolNames: [...this.tools.keys()],
      commandNames: [...this.commands.keys()],
      agentNames: [],
    };
  }

  get problems(): ExtensionDiagnostic[] {
    return [...this.diagnostics.values()];
  }

  get slashCommands(): ExtensionCommand[] {
    return [...this.commands.values()].map(({ name, description }) => ({
      name,
      description,
      extensionLabel: this.spec.label,
      extensionId: this.spec.id,
    }));
  }

  /** Starts the command; false when the extension has none of that name. */
  runCommand(name: string, args: string): boolean {
    const command = this.commands.get(name);
    if (!command) return false;
    // The async wrapper turns a direct throw into a rejection, so one handler catches both kinds.
    // Nobody waits for the command: the caller has its `true` while it may still be running.
    void (async () => command.run(args))().catch((error) => {
      // Noted before `changed`, which publishes the problems as they stand at that moment.
      this.note('handler_error', error, `/${name}`);
      this.session.changed();
      // Whoever has run it looks at the chat, where nothing else comes of it.
      const message = `/${name}: ${locatedMessage(error, this.spec.root + sep)}`;
      // A notice that cannot be delivered is dropped; otherwise its rejection would go unhandled.
      this.ui()
        .notify(message, 'error')
        .catch(() => {});
    });
    return true;
  }

  private async run(): Promise<void> {
    let factory: unknown;
    try {
      const { createJiti } = await import('jiti');
      // Both caches are off so that a changed file is really read again, not answered from the
      // earlier load.
      const jiti = createJiti(this.spec.root, { fsCache: false, moduleCache: false });
      const module = await jiti.import(this.spec.entry);
      // A module without a default stands for itself, so one that exports its function directly
      // works too.
      factory = record(module)?.default ?? module;
      if (typeof factory !== 'function') throw new Error('The module has no function as default.');
    } catch (error) {
      this.failed = true;
      this.note('load_error', error);
      return;
    }
    try {
      // Awaited, so an async factory may register after its own waits and still be in the first
      // report.
      await factory(this.api());
    } catch (error) {
      this.failed = true;
      this.note('factory_error', error);
    }
  }

  private note(kind: ExtensionDiagnostic['kind'], error: unknown, member?: string): void {
    const message = locatedMessage(error, this.spec.root + sep);
    // The same failure with the same text is one entry with a count: three equal errors of `/go`
    // give `count: 3` and the stack of the first.
    const key = JSON.stringify([kind, member, message]);
    const known = this.diagnostics.get(key);
    if (known) known.count += 1;
    else {
      const stack = error instanceof Error ? error.stack : undefined;
      const { id: extensionId } = this.spec;
      this.diagnostics.set(key, { extensionId, kind, member, message, stack, count: 1 });
    }
  }

  /**
   * Only checks, and notes a refusal; the caller stores. `taken` is the extension's own map of
   * that kind, so the first registration of a name wins, while a tool and a command may share one.
   */
  private register(name: unknown, run: unknown, taken: { has(name: string): boolean }): boolean {
    if (typeof name === 'string' && NAME.test(name) && typeof run === 'function') {
      if (!taken.has(name)) return true;
      this.note('rejected_registration', 'The name is taken.', name);
    } else this.note('rejected_registration', 'It needs a plain name and a function "run".');
    return false;
  }

  private api(): ExtensionApi {
    const { sessionId, projectPath, host } = this.session;
    const api: ExtensionApi = {
      sessionId,
      projectPath,
      ui: this.ui(),
      registerTool: ({ name, description, parameters, run }) => {
        if (!this.register(name, run, this.tools)) return;
        this.tools.set(name, {
          name,
          description: String(description),
          parameters: record(parameters) ?? { type: 'object', properties: {} },
          facts: factsOf('extension_'),
          askedAs: extensionToolName(this.spec.pluginId, name),
          // The model gets text whatever `run` answers: 7 becomes "7". A failure is not caught
          // here but passes to whoever runs the tool.
          run: async (args, { signal }) => ({ text: String(await run(args, { signal })) }),
        });
      },
      registerCommand: (command) => {
        if (!this.register(command.name, command.run, this.commands)) return;
        this.commands.set(command.name, command);
      },
      async sendPrompt(content) {
        await host('session.queuePush', { sessionId, content });
      },
    };
    // A member that this version does not have is reported, and does nothing.
    return new Proxy(api, {
      // Symbols pass through because the language itself looks some up on objects. A missing
      // member is noted when it is called, not when it is read.
      get: (target, member) => {
        if (member in target || typeof member === 'symbol') return Reflect.get(target, member);
        return () => this.note('unsupported_api', 'There is no such member.', member);
      },
    });
  }

  private ui(): ExtensionUi {
    const { sessionId, host } = this.session;
    const { id: extensionId, label: extensionLabel } = this.spec;
    // Each request carries the session and the extension, so the host can tell whose it is. Only
    // `value` of the answer is used.
    const ask = async (request: ExtensionUiRequest) => {
      const envelope = { sessionId, extensionId, extensionLabel, request };
      return (await host('extensions.ui.request', envelope)).value;
    };
    return {
      notify: async (message, level = 'info') =>
        void (await ask({ kind: 'notify', message, level })),
      setStatus: async (key, shown) => void (await ask({ kind: 'setStatus', key, text: shown })),
      // Only an exact `true` is consent; a missing or any other value counts as no.
      confirm: async (title, message) => (await ask({ kind: 'confirm', title, message })) === true,
      select: async (title, options) => optionalText(await ask({ kind: 'select', title, options })),
      input: async (title, placeholder) =>
        optionalText(await ask({ kind: 'input', title, placeholder })),
    };
  }
}
