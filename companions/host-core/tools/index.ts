import * as z from 'zod';
import { proxyVariablesOf } from '#shared/network';
import { disabledIn, type HostCoreTool } from '#shared/tools';
import { accept, type TaskHandlers } from '../server/handlers.ts';
import { callSchema } from './call.ts';
import { type CallFilter, ToolCalls } from './calls.ts';
import { createBash } from './command/bash.ts';
import { listShells } from './command/shells.ts';
import { DesktopTools } from './desktop-tools.ts';
import { createEdit } from './edit/edit.ts';
import { createChangeFile } from './files/changes.ts';
import { createDrafts } from './files/drafts.ts';
import { FileTurns } from './files/file-turns.ts';
import { KnownFiles } from './files/known-files.ts';
import { createRead } from './files/read.ts';
import { createReplaceUnchanged, type ReplaceUnchanged } from './files/replace.ts';
import { createWrite } from './files/write.ts';
import { PermissionGate } from './permission/gate.ts';
import type { ToolPorts } from './ports.ts';
import { createRollback } from './review/rollback.ts';
import { createGlob } from './search/glob.ts';
import { createGrep } from './search/grep.ts';
import { createList } from './search/list.ts';
import type { Tool } from './tool.ts';

export type { ToolPorts, ToolSession } from './ports.ts';
export { createReviewKeeper, REVIEW_MIGRATIONS, type ReviewKeeper } from './review/keeper.ts';

type ToolMethodNames =
  | 'tools.list'
  | 'tools.execute'
  | 'tools.abort'
  | 'tools.withdraw'
  | 'tools.setProxy'
  | 'tools.setPath'
  | 'permissions.pending'
  | 'permissions.resolve'
  | 'plugins.resolveExecution'
  | 'review.rollback'
  | 'commandShells.list';

export interface ToolHandlers {
  handlers: TaskHandlers<ToolMethodNames>;
  replaceUnchanged: ReplaceUnchanged;
  /** The variables that lead programs through the present proxies. */
  proxyVariables(): Record<string, string>;
  /** Whether a script chooses the proxies instead: the desktop has to be asked about each address. */
  isProxyScripted(): boolean;
  /** Whether a call of the session waits for permission. */
  asksUser(sessionId: string): boolean;
  /** Ends what runs or waits for the user: of a turn that has ended, or everything. */
  stop(calls?: CallFilter): void;
  /** Forgets what the user has allowed for the rest of the session. */
  forgetPermissions(sessionId: string): void;
  /** Goes by the mode of the session from now on, whatever was allowed or asked before. */
  permissionModeChosen(sessionId: string): void;
  /**
   * Stops the calls of a session that is deleted, and drops all that is kept for it. An heir, which
   * shows the same changes, can still take them back.
   */
  forgetSession(sessionId: string, heir?: string): void;
}

/** The agent's tools and the permission gate before them. */
export function createToolHandlers(ports: ToolPorts): ToolHandlers {
  const { findSession, runnerOf, configuredShell, notify, reviews, draftFolder, fileChanges } =
    ports;
  const turns = new FileTurns();
  const known = new KnownFiles();
  const replaceUnchanged = createReplaceUnchanged(createDrafts(draftFolder));
  const changeFile = createChangeFile({ turns, known, reviews, replaceUnchanged });
  const gate = new PermissionGate(ports);
  const desktop = new DesktopTools(notify);
  let proxy: Record<string, string> = {};
  let isProxyScripted = false;
  let path: { PATH?: string } = {};
  // The model is told of them in this order.
  const tools: Record<HostCoreTool, Tool> = {
    Read: createRead(known),
    List: createList(),
    Glob: createGlob(),
    Grep: createGrep(),
    Edit: createEdit(known, changeFile),
    Write: createWrite(known, changeFile),
    Bash: createBash({
      configuredShell,
      variables: () => ({ ...path, ...proxy }),
      onOutput: ({ sessionId, toolCallId }, details) =>
        notify('tools.output', { sessionId, toolCallId, details }),
    }),
  };
  const byName = new Map(Object.entries(tools));
  const calls = new ToolCalls({ findSession, runnerOf, gate, desktop, tools: byName });
  const rollback = createRollback({ reviews, turns, replaceUnchanged, fileChanges });

  const sessionFilter = z.object({ sessionId: z.string().optional() });

  return {
    replaceUnchanged,
    proxyVariables: () => proxy,
    isProxyScripted: () => isProxyScripted,
    handlers: {
      'tools.list': accept(
        callSchema.pick({ mode: true }).extend(sessionFilter.shape),
        (params) => {
          const session = params.sessionId ? findSession(params.sessionId) : undefined;
          const mode = params.mode ?? session?.mode ?? 'agent';
          const { effective } = listShells(configuredShell());
          const usable = Object.values(tools).filter(({ name }) => !disabledIn(mode, name));
          return { tools: usable.map((tool) => tool.define(effective)) };
        },
      ),
      'tools.execute': accept(callSchema, (call) => calls.execute(call)),
      'tools.abort': accept(
        z.object({ sessionId: z.string().min(1), toolCallId: z.string().optional() }),
        (wanted) => ({ aborted: calls.abort(wanted) }),
      ),
      'tools.withdraw': accept(
        z.object({ sessionId: z.string(), toolCallId: z.string() }),
        (call) => ({ withdrawn: calls.withdraw(call) }),
      ),
      'tools.setProxy': accept(
        z.object({
          variables: z.record(z.string(), z.string()),
          isScripted: z.boolean().optional(),
        }),
        ({ variables, isScripted = false }) => {
          proxy = proxyVariablesOf(variables);
          isProxyScripted = isScripted;
          return { ok: true };
        },
      ),
      'tools.setPath': accept(z.object({ path: z.string().min(1) }), (given) => {
        path = { PATH: given.path };
        return { ok: true };
      }),
      'permissions.pending': accept(sessionFilter, ({ sessionId }) => ({
        requests: gate.pending(sessionId),
      })),
      'permissions.resolve': accept(
        z.object({
          requestId: z.string(),
          decision: z.enum(['allow-once', 'allow-session', 'deny']),
        }),
        ({ requestId, decision }) => ({ ok: gate.resolve(requestId, decision) }),
      ),
      'plugins.resolveExecution': accept(
        z.object({
          executionId: z.string(),
          ok: z.boolean(),
          content: z.unknown(),
          errorCode: z.string().optional(),
        }),
        (execution) => ({ ok: desktop.resolve(execution) }),
      ),
      'review.rollback': accept(
        z.object({ sessionId: z.string(), snapshotId: z.string() }),
        ({ sessionId, snapshotId }) => rollback(sessionId, snapshotId),
      ),
      'commandShells.list': () => listShells(configuredShell()),
    },
    asksUser: (sessionId) => gate.pending(sessionId).length > 0,
    stop: (wanted) => void calls.abort(wanted),
    forgetPermissions: (sessionId) => gate.forget(sessionId),
    permissionModeChosen: (sessionId) => gate.modeChosen(sessionId),
    forgetSession(sessionId, heir) {
      calls.abort({ sessionId });
      gate.forget(sessionId);
      known.forget(sessionId);
      reviews.forget(sessionId, heir);
    },
  };
}
