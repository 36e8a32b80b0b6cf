import { existsSync } from 'node:fs';
import { stricterPermission } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { ToolResult } from '#shared/host';
import { contributedKind, disabledIn } from '#shared/tools';
import type { Call } from './call.ts';
import type { DesktopTools } from './desktop-tools.ts';
import { aborted, failedResult, withdrawn } from './failure.ts';
import type { PermissionGate } from './permission/gate.ts';
import { questionFor } from './permission/policy.ts';
import type { ToolPorts, ToolSession } from './ports.ts';
import type { Access, Tool, ToolOutput } from './tool.ts';

export interface CallCollaborators {
  findSession: ToolPorts['findSession'];
  runnerOf: ToolPorts['runnerOf'];
  gate: PermissionGate;
  tools: ReadonlyMap<string, Tool>;
  desktop: DesktopTools;
}

export type CallFilter = Partial<Pick<Call, 'sessionId' | 'turnId' | 'toolCallId'>>;

interface RunningCall {
  call: Call;
  controller: AbortController;
  /** Nothing of it has been done yet: the user has to allow it first. */
  needsLeave: boolean;
}

const keyOf = ({ sessionId, toolCallId }: Pick<Call, 'sessionId' | 'toolCallId'>) =>
  JSON.stringify([sessionId, toolCallId]);

const pathOf = (access: Access) => ('place' in access ? access.place.path : undefined);

/** Runs the agent's tool calls, each behind the permission that it needs. */
export class ToolCalls {
  readonly #collaborators: CallCollaborators;
  readonly #running = new Map<string, RunningCall>();

  constructor(collaborators: CallCollaborators) {
    this.#collaborators = collaborators;
  }

  async execute(call: Call): Promise<ToolResult> {
    const key = keyOf(call);
    if (this.#running.has(key)) {
      return failedResult(new CodedError('CONFLICT', 'This tool call is running already.'));
    }
    const controller = new AbortController();
    const running = { call, controller, needsLeave: true };
    this.#running.set(key, running);
    try {
      const { errorCode, ...output } = await this.#run(running);
      if (errorCode === undefined) return { ok: true, isError: false, ...output };
      return { ok: false, isError: true, errorCode, ...output };
    } catch (error) {
      return failedResult(controller.signal.aborted ? controller.signal.reason : error);
    } finally {
      this.#running.delete(key);
    }
  }

  /** Ends all calls that have the given members; answers how many. */
  abort(wanted: CallFilter = {}): number {
    const names = Object.keys(wanted) as (keyof CallFilter)[];
    const chosen = [...this.#running.values()].filter(({ call }) =>
      names.every((name) => wanted[name] === undefined || call[name] === wanted[name]),
    );
    for (const { controller } of chosen) controller.abort(aborted());
    return chosen.length;
  }

  /** Gives up a call of which nothing has been done yet. */
  withdraw(wanted: Pick<Call, 'sessionId' | 'toolCallId'>): boolean {
    const running = this.#running.get(keyOf(wanted));
    if (!running?.needsLeave) return false;
    running.controller.abort(withdrawn());
    return true;
  }

  async #run(running: RunningCall): Promise<ToolOutput> {
    const { call } = running;
    const { signal } = running.controller;
    const { findSession, runnerOf, gate } = this.#collaborators;
    const session = findSession(call.sessionId);
    if (!session) throw new CodedError('SESSION_NOT_FOUND', 'The session does not exist.');
    if (session.projectPath && !existsSync(session.projectPath)) {
      throw new CodedError(
        'WORKSPACE_REQUIRED',
        `The project folder ${session.projectPath} does not exist any more.`,
      );
    }
    // Without a mode, the desktop holds its tools against the session's own.
    const fallback = contributedKind(call.toolName) ? 'agent' : session.mode;
    const mode = call.mode ?? fallback;
    const disabled = disabledIn(mode, call.toolName);
    if (disabled) {
      const name = mode === 'goal' ? 'Goal' : 'Plan';
      throw new CodedError(disabled, `${call.toolName} is unavailable in ${name} mode.`);
    }

    const prepared = await this.#prepare(call, session);
    const questionNow = () => {
      // A turn can narrow what its session allows, never widen it.
      const { permissionMode } = findSession(call.sessionId) ?? session;
      const leave = stricterPermission(permissionMode, call.permissionMode) ?? 'ask';
      return questionFor(call.toolName, prepared.access, leave);
    };
    const question = questionNow();
    if (!question) {
      running.needsLeave = false;
      return prepared.run(signal);
    }

    const runner = await runnerOf(call.toolName, session.projectPath);
    const asked = { ...question, grant: { ...question.grant, runner } };
    await gate.pass(call, asked, signal, () => questionNow() !== undefined);
    running.needsLeave = false;
    // The user may have taken two minutes. What was allowed must still be what happens.
    const allowed = await this.#prepare(call, { ...session, isCallAllowed: true });
    if (pathOf(allowed.access) !== pathOf(prepared.access)) {
      throw new CodedError(
        'WORKSPACE_PATH_DENIED',
        'The path leads elsewhere than when the user allowed it. Nothing was done.',
      );
    }
    if ((await runnerOf(call.toolName, session.projectPath)) !== runner) {
      throw new CodedError(
        'CONFLICT',
        `What runs ${call.toolName} was replaced while the user was asked. Nothing was done.`,
      );
    }
    return allowed.run(signal);
  }

  async #prepare(call: Call, session: ToolSession) {
    const { desktop, tools } = this.#collaborators;
    const elsewhere = desktop.prepare(call);
    if (elsewhere) return elsewhere;
    const tool = tools.get(call.toolName);
    if (tool) return tool.prepare(call.args, { ...call, session });
    const names = [...tools.keys()].join(', ');
    throw new CodedError('TOOL_NOT_FOUND', `There is no tool ${call.toolName}. Use ${names}.`);
  }
}
