import type { SessionMode, SessionRecord, SessionThinkingLevel } from '#shared/chat';
import type { HostMethods } from '#shared/host';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiRequest,
  ExtensionUiResponse,
} from './extensions.ts';
import type { InstructionChain, SubagentProviderRecord } from './launch.ts';

/** The requests of the sidecar that the main process hands on to host-core as they are. */
type RelayedMethods = Pick<
  HostMethods,
  | 'tools.execute'
  | 'tools.abort'
  | 'tools.withdraw'
  | 'tools.list'
  | 'session.get'
  | 'session.context'
  | 'session.appendMessage'
  | 'session.appendCompaction'
  | 'session.replaceMessages'
  | 'session.rename'
  | 'session.create'
  | 'session.fork'
  | 'workspace.get'
  | 'plans.enter'
  | 'plans.submit'
  | 'plans.pending'
  | 'plans.abort'
  | 'app.health'
>;

/**
 * All that the sidecar may ask for, each as the `method` of a "host.proxy" request. The main
 * process answers the ones below itself, and "tools.execute" of the tools that it runs.
 */
export interface HostProxyMethods extends RelayedMethods {
  /** The instructions that hold for a path of the session's project. */
  'project.instructions.resolve': (params: {
    sessionId: string;
    path: string;
  }) => InstructionChain | undefined;
  'provider.resolveAuth': (params: { sessionId: string; providerId: string }) => unknown;
  /** For a key "<provider>/<model>". */
  'provider.resolveSubagentModel': (params: { key: string }) => SubagentProviderRecord;
  'extensions.commands.publish': (params: { sessionId: string; commands: ExtensionCommand[] }) => {
    ok: boolean;
  };
  'extensions.diagnostics.publish': (params: {
    sessionId: string;
    diagnostics: ExtensionDiagnostic[];
    reports: ExtensionLoadReport[];
  }) => { ok: boolean };
  /** Waits for the user where the request needs an answer. */
  'extensions.ui.request': (params: {
    sessionId: string;
    extensionId: string;
    extensionLabel: string;
    requestId?: string;
    request: ExtensionUiRequest;
  }) => ExtensionUiResponse;
  'extensions.model.configure': (params: {
    sessionId: string;
    mode?: SessionMode;
    providerId?: string;
    modelId?: string;
    thinkingLevel?: SessionThinkingLevel;
  }) => { ok: boolean; session: SessionRecord | null };
  'session.queuePush': (params: {
    sessionId: string;
    content: string;
    idempotencyKey?: string;
  }) => unknown;
  'session.queuePrioritize': (params: { id: string }) => { ok: boolean };
}

/** The `params` of a "host.proxy" request. */
export interface HostProxyRequest {
  method: keyof HostProxyMethods;
  params: unknown;
}
