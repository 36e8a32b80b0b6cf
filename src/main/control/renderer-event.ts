import type { SessionPushes, SessionsReason } from '#shared/ipc';
import { record, trimmed } from '#shared/values';

type SessionsChange = SessionPushes['sessionsChanged'];

/** The window reads its list of sessions anew after these. */
const SESSION_MUTATION_IDS: ReadonlySet<string> = new Set([
  'session/delete',
  'session/rename',
  'session/configure',
  'session/moveProject',
  'session/summarizeTitle',
  'plans/resolve',
]);

export interface FinishedOperation {
  id: string;
  args: readonly unknown[];
  result: unknown;
  source?: 'plugin';
}

/**
 * The change that the window has to hear of after an operation, if any. The window follows an
 * outside agent to the session that this one works in; a plugin leaves the user where they are,
 * unless it opens a session.
 */
export function mcpControlRendererEvent(operation: FinishedOperation): SessionsChange | undefined {
  const { id, args, source } = operation;
  const result = record(operation.result);
  const isPlugin = source === 'plugin';
  const byAgent = !isPlugin && { byAgent: true as const };

  const follow = (reason: SessionsReason): SessionsChange | undefined => {
    const session = record(result?.session);
    const selectSessionId = trimmed(session?.id);
    if (!selectSessionId) return undefined;
    return { reason, selectSessionId, projectPath: trimmed(session?.projectPath) ?? null };
  };

  switch (id) {
    case 'session/create':
    case 'session/fork': {
      const change = follow('mcp.session');
      return change && isPlugin ? { reason: 'plugin.session' } : change;
    }
    case 'session/open':
      return follow(isPlugin ? 'plugin.session.open' : 'mcp.session.open');
    case 'agent/prompt': {
      const selectSessionId = trimmed(record(args[0])?.sessionId);
      if (!selectSessionId) return undefined;
      return isPlugin ? { reason: 'plugin.prompt' } : { reason: 'mcp.prompt', selectSessionId };
    }
    case 'project/set':
      return {
        reason: 'mcp.project',
        projectPath: trimmed(record(result?.workspace)?.path) ?? null,
        ...byAgent,
      };
    case 'project/clear':
      return { reason: 'mcp.project', projectPath: null, ...byAgent };
    default:
      return SESSION_MUTATION_IDS.has(id) ? { reason: 'mcp.session' } : undefined;
  }
}
