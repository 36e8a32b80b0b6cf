import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { PermissionDecision } from '#shared/chat';
import type { HostNotifications, ToolCall, ToolResult } from '#shared/host';
import { openDatabase } from '../database/open.ts';
import {
  createReviewKeeper,
  createToolHandlers,
  REVIEW_MIGRATIONS,
  type ToolSession,
} from './index.ts';

type Told = {
  [Name in keyof HostNotifications]: { name: Name; params: HostNotifications[Name] };
}[keyof HostNotifications];

/** Waits until the check holds, for as long as a busy machine may need. */
export const eventually = <Result>(check: () => Result) => vi.waitFor(check, { interval: 20 });

/** The tools with a project on disk, until the running test ends. */
export function toolBench(files: Record<string, string | Buffer> = {}): ToolBench {
  const bench = new ToolBench(files);
  onTestFinished(() => bench.dispose());
  return bench;
}

export class ToolBench {
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), 'tools-')));
  readonly project = join(this.folder, 'project');
  readonly session: ToolSession = {
    projectPath: this.project,
    scratchPath: join(this.folder, 'scratch', 's1'),
    mode: 'agent',
    permissionMode: 'auto',
  };
  readonly told: Told[] = [];
  readonly rolledBack: string[] = [];
  /** The user's answer to each request; without one, requests wait. */
  answer: PermissionDecision | undefined;
  readonly #database = openDatabase(join(this.folder, 'reviews.sqlite'), REVIEW_MIGRATIONS);
  readonly reviews = createReviewKeeper(this.#database);
  #calls = 0;

  /** What runs the tools of plugins and servers. */
  runner = '';

  readonly tools = createToolHandlers({
    runnerOf: async () => this.runner,
    findSession: (id) => (id === 's1' ? this.session : undefined),
    configuredShell: () => undefined,
    reviews: this.reviews,
    noteUnanswered: () => {},
    draftFolder: join(this.folder, 'drafts'),
    fileChanges: {
      showsChange: () => false,
      markRolledBack: (_, messageId) => this.rolledBack.push(messageId),
    },
    notify: (name, params) => {
      this.told.push({ name, params } as Told);
      if (name !== 'permissions.request' || !this.answer) return;
      const { requestId } = params as HostNotifications['permissions.request'];
      this.tools.handlers['permissions.resolve']({ requestId, decision: this.answer });
    },
  });

  constructor(files: Record<string, string | Buffer>) {
    mkdirSync(this.project);
    for (const [path, content] of Object.entries(files)) this.write(path, content);
  }

  /** Puts a file beside the tools; the path counts from the project. */
  write(path: string, content: string | Buffer): string {
    const file = join(this.project, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  }

  async call(toolName: string, args: unknown, more: Partial<ToolCall> = {}): Promise<ToolResult> {
    this.#calls += 1;
    const call = { sessionId: 's1', toolCallId: `call-${this.#calls}`, toolName, args, ...more };
    return this.tools.handlers['tools.execute'](call);
  }

  /** The permission requests so far. */
  get requests() {
    return this.told.flatMap((each) => (each.name === 'permissions.request' ? [each.params] : []));
  }

  dispose() {
    this.tools.stop();
    this.#database.close();
    rmSync(this.folder, { recursive: true, force: true });
  }
}
