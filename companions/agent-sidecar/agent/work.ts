import type { RunActivity, TokenUsage } from '#shared/chat';
import { type Conversation, textTokens } from '../context/conversation.ts';
import type { ModelClient, ModelTarget } from '../model/client.ts';
import type { Patience } from '../model/patience.ts';
import type { FitPictures } from '../pictures/fit.ts';
import type { AgentTool } from '../tools/tool.ts';
import type { AgentEvents } from './events.ts';
import type { Inbox } from './inbox.ts';

export type Activity = Omit<RunActivity, 'since'>;

/** The setup of the next request to the model. */
export interface AgentSetup {
  target: ModelTarget;
  system: string;
  tools: ReadonlyMap<string, AgentTool>;
}

/** Tokens that travel beside the messages of a request. */
export const setupTokens = ({ system, tools }: AgentSetup): number =>
  textTokens(system) + textTokens(JSON.stringify([...tools.values()]));

/** One agent at work: that of a turn, or a subagent that it handed a task to. */
export interface AgentWork {
  conversation: Conversation;
  events: AgentEvents;
  /** Ends the work at once. */
  signal: AbortSignal;
  /** Ends the work at its next pause. */
  stop: AbortSignal;
  infiniteRetry: boolean;
  /** The session's own folder. */
  scratchDir: string;
  inbox?: Inbox;
  /** Asked anew for every request, so that a change of mode or model counts from the next one. */
  setup(): AgentSetup;
  /** Tells what the agent waits for; nothing once the model speaks. */
  activity(activity?: Activity): void;
  /**
   * Makes room before a request that comes near the limit of the window, or after one that passed
   * it. False when there is none to make.
   */
  makeRoom(setup: AgentSetup, reason: 'threshold' | 'overflow'): Promise<boolean>;
  /** Puts another model in the place of one that failed for good. */
  nextModel?(): boolean;
  /** Done when a call may begin that can change something. */
  untilFree?(): Promise<void>;
  /** Called when the calls of a reply are over. */
  acted?(): void;
  /** Called when the model is done; true when there is news that it must hear. */
  settle?(): Promise<boolean>;
  /** Told of every reply, and what it cost. */
  replied?(usage?: TokenUsage): void;
  /** The cost of subagents since the last call. */
  subagentUsage?(): TokenUsage | undefined;
}

export interface LoopServices {
  model: ModelClient;
  patience: Patience;
  fitPictures: FitPictures;
}
