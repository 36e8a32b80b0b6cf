import type { InflightCheckpointer, AgentHostBridge as WholeBridge } from '#main/turn-queue';
import type { SessionMode, SessionRecord, SessionThinkingLevel } from '#shared/chat';
import type { AppSettings } from '#shared/settings';
import type { SidecarParams } from '#shared/sidecar';

/** All that a turn needs, resolved afresh for each. */
export interface AgentRuntimeLaunch {
  providerId: string;
  modelId: string;
  projectPath?: string;
  sidecarParams: SidecarParams;
}

export interface LaunchOverrides {
  mode?: SessionMode;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: SessionThinkingLevel;
  turnId?: string;
}

/** Fails with a code when the session cannot run a turn as it is set up. */
export type ResolveAgentRuntimeLaunch = (
  sessionId: string,
  session: Partial<SessionRecord>,
  settings: AppSettings,
  overrides?: LaunchOverrides,
) => Promise<AgentRuntimeLaunch>;

/** The turn engine's bridge, as far as turns and the chat's requests use it. */
export type AgentHostBridge = Pick<
  WholeBridge,
  'queue' | 'ingest' | 'endTurn' | 'markAborting' | 'settleApproval'
> & { agentHost: Pick<WholeBridge['agentHost'], 'kick' | 'retry'> };

/** Keeps the newest state of streaming replies in host-core. No call fails. */
export type InflightCheckpoints = Pick<
  InflightCheckpointer,
  'observe' | 'flush' | 'settle' | 'settleIf'
>;
