import type {
  AgentAbortRequest,
  AgentEventEnvelope,
  AgentPromptResult,
  AgentStatus,
  AskToolResolution,
  SessionRecord,
  SessionWindow,
  SessionWindowRequest,
  TranscriptMessage,
} from '#shared/chat';
import type { SessionSearchHit } from '#shared/host';
import type { NetworkProxySettings } from '#shared/settings';
import type {
  AgentPromptParams,
  ApprovedPlanParams,
  InlineImageAttachment,
  SidecarParams,
} from './launch.ts';

/** Every request that the sidecar answers. */
export interface SidecarMethods {
  /** The first call, sent again after every change of the settings. */
  'sidecar.configure': (params: {
    hostBinary?: string;
    dataDir: string;
    networkProxy: NetworkProxySettings;
    /**
     * The proxies that count when the settings leave the choice to the system, as the usual
     * variables. Without them, those that the sidecar was started with.
     */
    systemProxies?: Record<string, string | undefined>;
  }) => { ok: boolean };
  'sidecar.health': () => { ok: boolean };
  /** Answers as soon as the turn is taken; what happens in it comes as events. */
  'agent.prompt': (params: AgentPromptParams) => AgentPromptResult;
  'agent.executeApprovedPlan': (params: ApprovedPlanParams) => { accepted: boolean };
  /** Fails with "TURN_NOT_FOUND" when that turn does not run. */
  'agent.steeringContext': (params: {
    sessionId: string;
    expectedTurnId: string;
  }) => SteeringContext;
  'agent.steer': (params: {
    sessionId: string;
    expectedTurnId: string;
    message: TranscriptMessage;
    content: string;
    attachments: InlineImageAttachment[];
  }) => { accepted: boolean };
  /** Answers once the summary is stored; "CONTEXT_COMPACTION_FAILED" when there is none. */
  'agent.compact': (params: SidecarParams) => { accepted: boolean };
  /** Ends the turn at once. */
  'agent.abort': (params: AgentAbortRequest) => { aborted: boolean };
  /** Ends the turn at the next pause between two steps. */
  'agent.stop': (params: { sessionId: string }) => { requested: boolean };
  'agent.disposeSession': (params: { sessionId: string }) => { ok: boolean };
  'agent.getStatus': (params: { sessionId: string }) => {
    /** `modelId` is that of the running turn. */
    status: AgentStatus & { sessionId: string; modelId?: string };
  };
  'asktool.resolve': (params: AskToolResolution) => { ok: boolean };
  'agent.testRuntimeIdentity': () => { ok: boolean; identity: string };
  'extensions.command.run': (params: { sessionId: string; name: string; args: string }) => {
    handled: boolean;
  };
  'native.session.list': () => { sessions: SessionRecord[] };
  'native.session.get': (params: SessionWindowRequest) => { session?: SessionWindow };
  'native.session.search': (params: { query: string }) => { hits: SessionSearchHit[] };
  'native.session.fork': (params: { id: string; title?: string; throughMessageId?: string }) => {
    session: SessionWindow;
  };
}

/** A tool of a plugin or an MCP server for which the service of a model refuses requests. */
export interface LeftOutTool {
  name: string;
  modelId: string;
  /** Its own words; empty once it takes the tool again. */
  reason: string;
}

/** How a message for a running turn has to be prepared. */
export interface SteeringContext {
  projectPath?: string;
  supportsVision: boolean;
}

/** Messages of the sidecar to the main process that nobody has asked for. */
export interface SidecarNotifications {
  /** A request went without these tools, or with them again. */
  'tools.leftOut': { tools: LeftOutTool[] };
  'agent.event': AgentEventEnvelope;
  'native.agent.event': AgentEventEnvelope;
}
