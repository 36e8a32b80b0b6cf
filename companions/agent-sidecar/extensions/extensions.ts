import type { SidecarParams } from '#shared/sidecar';
import type { HostCall } from '../protocol/host.ts';
import type { ExtensionTool } from '../tools/tool.ts';
import { Extension, versionOf } from './extension.ts';

/** The extensions that run in one session. */
export class Extensions {
  private readonly loaded = new Map<string, Extension>();

  constructor(
    private readonly sessionId: string,
    private readonly host: HostCall,
  ) {}

  get tools(): ExtensionTool[] {
    return [...this.loaded.values()].flatMap(({ tools }) => [...tools.values()]);
  }

  /** Loads what is new or has changed since the last turn, and lets go of what is switched off. */
  async update({ trustedExtensions, projectPath }: SidecarParams): Promise<void> {
    let changed = false;
    const wanted = new Set(trustedExtensions.map(({ id }) => id));
    for (const id of this.loaded.keys()) {
      if (!wanted.has(id)) changed = this.loaded.delete(id);
    }
    for (const spec of trustedExtensions) {
      if (this.loaded.get(spec.id)?.version === (await versionOf(spec))) continue;
      const { sessionId, host } = this;
      const session = { sessionId, projectPath, host, changed: () => this.publish() };
      this.loaded.set(spec.id, await Extension.load(spec, session));
      changed = true;
    }
    if (changed) this.publish();
  }

  /** Starts the first command of that name; false when there is none. */
  runCommand(name: string, args: string): boolean {
    return [...this.loaded.values()].some((extension) => extension.runCommand(name, args));
  }

  /** Tells the desktop what there is. It asks for nothing, and nothing here waits for it. */
  private publish(): void {
    const { sessionId, host } = this;
    const all = [...this.loaded.values()];
    const told = [
      host('extensions.commands.publish', {
        sessionId,
        commands: all.flatMap(({ slashCommands }) => slashCommands),
      }),
      host('extensions.diagnostics.publish', {
        sessionId,
        diagnostics: all.flatMap(({ problems }) => problems),
        reports: all.map(({ report }) => report),
      }),
    ];
    void Promise.allSettled(told);
  }
}
