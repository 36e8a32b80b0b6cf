import { SquareTerminal } from 'lucide-react';
import { translator, useTranslator } from '#renderer/foundation';
import { type Status, StatusMark, scaledIcon } from '#renderer/kit';
import { isBuiltinMarvaneMcp, type McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import type { LeftOutTool } from '#shared/sidecar';
import { MAX_TOOLS } from '#shared/tools';
import type { Entry } from '../capabilities/use-capability-data.ts';

/** A server that runs on this machine. */
export const ProgramIcon = scaledIcon(SquareTerminal);

/** A server with what is known of its connection. */
export type ListedServer = McpServerRecord & { status?: McpServerStatus | undefined };

/**
 * Statuses go by ids, of which two levels may share one. Then the project's server is the one that
 * works, if it is switched on.
 */
export function statusForServer(
  entry: Entry<ListedServer>,
  all: readonly Entry<ListedServer>[],
): McpServerStatus | undefined {
  const { item, place, key } = entry;
  const other = all.find((one) => one.item.id === item.id && one.key !== key);
  const isWorking = place.level === 'project' ? entry.isOn || !other?.isOn : !other?.isOn;
  return isWorking ? item.status : undefined;
}

export interface SignInState {
  /** The user can sign in there. */
  isPossible: boolean;
  /** The server answers nobody else. */
  isRequired: boolean;
  isDone: boolean;
}

/** A server with a header of the user's own needs no sign-in. */
export function signInOf(
  server: McpServerRecord,
  status: McpServerStatus | undefined,
): SignInState {
  const isDone = status?.hasOauth === true;
  const isRemote =
    server.transport === 'http' && !isBuiltinMarvaneMcp(server) && server.toAgreeTo === undefined;
  const hasHeader =
    server.transport === 'http' &&
    Object.keys(server.headers ?? {}).some((name) => name.toLowerCase() === 'authorization');
  return {
    isPossible: isRemote && (isDone || !hasHeader),
    isRequired: isRemote && !hasHeader && status?.authRequired === true,
    isDone,
  };
}

/** A server can have hundreds that are left out. */
const MAX_NAMES = 20;

/** Which of a server's tools models don't get, and why. A reason may hold for many of them. */
export function notesOn({ leftOut = [] }: McpServerStatus): string[] {
  const { t } = translator;
  const notes = new Map<string, { refusedBy: LeftOutTool | undefined; tools: string[] }>();
  for (const { toolName, refusedBy } of leftOut) {
    const key = `${refusedBy?.modelId} ${refusedBy?.reason}`;
    const note = notes.get(key) ?? { refusedBy, tools: [] };
    notes.set(key, note);
    note.tools.push(toolName);
  }
  return [...notes.values()].map(({ refusedBy, tools: names }) => {
    const more = names.length - MAX_NAMES;
    const tools = names.slice(0, MAX_NAMES).join(', ') + (more > 0 ? ` … (+${more})` : '');
    if (!refusedBy) return t('extensions.mcp.toolsCrowdedOut', { most: MAX_TOOLS, tools });
    const { modelId: model, reason } = refusedBy;
    return t('extensions.mcp.toolsRefused', { model, reason, tools });
  });
}

const MARKS: Record<Exclude<McpServerStatus['state'], 'idle'>, Status> = {
  connecting: 'running',
  ready: 'completed',
  failed: 'failed',
};

/** How a server's connection stands, in a mark and a word. */
export function ServerStatus(props: {
  server: McpServerRecord;
  status: McpServerStatus | undefined;
  isSigningIn: boolean;
}) {
  const { server, status, isSigningIn } = props;
  const { t } = useTranslator();
  const { isRequired, isDone } = signInOf(server, status);
  const named = (mark: Status, label: string) => (
    <StatusMark showsLabel status={mark} label={label} />
  );
  if (server.toAgreeTo !== undefined) return named('permission', t('extensions.mcp.notAllowed'));
  if (isSigningIn) return named('running', t('extensions.mcp.authorizing'));
  if (isRequired) return named('permission', t('extensions.mcp.authRequired'));
  return (
    <>
      {status && status.state !== 'idle' && (
        <span title={status.message && legibleName(status.message)}>
          {named(
            MARKS[status.state],
            status.state === 'ready'
              ? t('extensions.mcp.toolCount', { count: status.toolCount })
              : t(`extensions.mcp.state.${status.state}`),
          )}
        </span>
      )}
      {isDone && <span>{t('extensions.mcp.oauthBadge')}</span>}
    </>
  );
}
