/*
 * Equips and serves the user's agent for one turn. Creation enters planning where the mode asks
 * for it, updates the extensions and then fixes the system prompt and the tools, which setup()
 * hands out from then on. The mode can still change during the turn, so tools get functions that
 * read it when called instead of a value. The remaining methods lead to compaction or to the
 * subagents; waiting for those ends early on a message in the inbox, a stop or an abort.
 */
import {
  type PermissionMode,
  type ProposalKind,
  type SessionMode,
  stricterPermission,
  type TokenUsage,
} from '#shared/chat';
import type { SidecarParams } from '#shared/sidecar';
import { untilAborted } from '#shared/waiting';
import type { AgentEvents } from '../agent/events.ts';
import type { Inbox } from '../agent/inbox.ts';
import {
  type Activity,
  type AgentSetup,
  type AgentWork,
  type LoopServices,
  setupTokens,
} from '../agent/work.ts';
import { contextLimit } from '../context/compaction.ts';
import type { Conversation } from '../context/conversation.ts';
import type { Extensions } from '../extensions/extensions.ts';
import type { ModelTarget } from '../model/client.ts';
import { pause } from '../model/pause.ts';
import { systemPrompt } from '../prompts/system.ts';
import type { Delegations } from '../subagents/delegations.ts';
import { earlierDelegation } from '../subagents/earlier.ts';
import { createSubagentStarter } from '../subagents/start.ts';
import type { Delegation } from '../subagents/subagent.ts';
import { reports, taskTools } from '../subagents/task-tools.ts';
import {
  type HostToolServices,
  loadProjectTools,
  onlyWhenActing,
  onlyWithLeave,
  type ProjectTools,
} from '../tools/host-tools.ts';
import { enterPlanning, enterPlanTool, submitTool } from '../tools/planning-tools.ts';
import type { Questions } from '../tools/questions.ts';
import type { AgentTool } from '../tools/tool.ts';
import { compactSession } from './compact-session.ts';

export interface MainAgentOptions {
  params: SidecarParams;
  permissionMode?: PermissionMode;
  conversation: Conversation;
  events: AgentEvents;
  /**
   * The hard end: waiting throws once this is aborted.
   */
  signal: AbortSignal;
  /**
   * The soft end: waiting returns early and no more reports are taken up, but nothing is thrown.
   */
  stop: AbortSignal;
  inbox: Inbox;
  questions: Questions;
  delegations: Delegations;
  extensions: Extensions;
  report(activity?: Activity): void;
}

export type MainAgentServices = LoopServices & HostToolServices;

/** The agent that the user talks to: its tools, its instructions and its subagents. */
export class MainAgent implements AgentWork {
  readonly conversation: Conversation;
  readonly events: AgentEvents;
  readonly signal: AbortSignal;
  readonly stop: AbortSignal;
  readonly infiniteRetry: boolean;
  readonly scratchDir: string;
  readonly inbox: Inbox;
  private readonly target: ModelTarget;
  /**
   * Starts as the mode of the prompt and changes when the model enters planning by itself.
   */
  private mode: SessionMode;
  private current: AgentSetup;
  /**
   * How many waits are under way, since they can overlap. Progress of subagents is shown only
   * while this is above zero.
   */
  private waits = 0;

  /**
   * Private because the agent has an empty prompt and no tools until create() has equipped it.
   */
  private constructor(
    private readonly options: MainAgentOptions,
    private readonly services: MainAgentServices,
  ) {
    const { params, conversation, events, signal, stop, inbox } = options;
    this.conversation = conversation;
    this.events = events;
    this.signal = signal;
    this.stop = stop;
    this.inbox = inbox;
    this.infiniteRetry = params.infiniteProviderRetry;
    this.scratchDir = params.scratchDir;
    this.mode = params.mode;
    this.target = { provider: params.provider, thinkingLevel: params.thinkingLevel };
    this.current = { target: this.target, system: '', tools: new Map() };
  }

  static async create(options: MainAgentOptions, services: MainAgentServices): Promise<MainAgent> {
    const agent = new MainAgent(options, services);
    const { mode } = agent;
    if (mode !== 'agent' && options.params.projectPath) {
      // A session that can not be asked for approval plans all the same, and says its plan.
      const planning = enterPlanning({ ...services, events: options.events }, mode);
      // The catch sits on the planning call alone: its failure lets the creation go on, while
      // whatever the wait itself throws still ends it.
      await untilAborted(
        planning.catch(() => undefined),
        options.signal,
      );
    }
    // Has to come before equipping, which reads the tools of the extensions once.
    await untilAborted(options.extensions.update(options.params), options.signal);
    await agent.equip();
    return agent;
  }

  setup(): AgentSetup {
    return this.current;
  }

  activity(activity?: Activity): void {
    this.options.report(activity);
  }

  subagentUsage(): TokenUsage | undefined {
    return this.options.delegations.takeUsage();
  }

  async makeRoom(setup: AgentSetup, reason: 'threshold' | 'overflow') {
    const { conversation, events, signal } = this;
    const { target } = setup;
    const tokens = conversation.tokens(setupTokens(setup));
    // With a limit of 100,000, a context of 99,999 tokens passes and one of 100,000 is compacted.
    // After an overflow the estimate is not asked, since the request has already failed to fit.
    if (reason === 'threshold' && tokens < contextLimit(target)) return true;
    this.activity({ phase: 'compacting' });
    // False when there was nothing to compact or it failed before a summary existed; an abort
    // throws.
    return await compactSession({ reason, conversation, target, events, signal }, this.services);
  }

  /** Unless the user has written meanwhile, they are answered: the subagents go on. */
  acted(): void {
    if (this.inbox.size === 0) this.options.delegations.goOn();
  }

  /** Subagents in the background end before the turn does, and their reports are read. */
  async settle(): Promise<boolean> {
    const { delegations } = this.options;
    // May return with subagents still running, when the user writes or stops the turn.
    await this.wait(delegations.running);
    // A message of the user comes before the reports, which are left for a later call.
    if (this.inbox.size > 0) return true;
    const news = delegations.unread;
    // After a stop the reports stay unread, and the conversation gets nothing new.
    if (this.stop.aborted || news.length === 0) return false;
    this.conversation.tell(`Your subagents have finished.\n\n${reports(news)}`);
    return true;
  }

  /** Takes up the tools and the instructions, which stay the same for the whole turn. */
  private async equip(): Promise<void> {
    const { params } = this.options;
    const project = await loadProjectTools(this.services, params, this.signal);
    // Tools of extensions may change anything, so they stay out of planning.
    const asking = { ...this.services, origin: () => this.origin() };
    // Leave is asked for inside the check of the mode, and both read the present state at each
    // call. So planning that begins in mid-turn holds for these tools without a new tool map.
    const extensions = this.options.extensions.tools.map((tool) =>
      onlyWhenActing(onlyWithLeave(tool, asking), () => this.mode),
    );
    // The order decides between equal names: the map keeps the later tool, so the agent's own win
    // over those of the project, and these over extensions.
    const tools = [
      ...extensions,
      ...project.of(() => this.origin(), this.conversation),
      ...this.ownTools(project),
    ];
    this.current = {
      target: this.target,
      system: systemPrompt(params),
      tools: new Map(tools.map((tool) => [tool.name, tool])),
    };
  }

  private ownTools(project: ProjectTools): AgentTool[] {
    const { params, questions, delegations, signal } = this.options;
    const { host } = this.services;
    const planning = {
      host,
      events: this.events,
      mode: () => this.mode,
      entered: (kind: ProposalKind) => {
        // Takes effect at once for all that reads the mode through a function; prompt and tools
        // stay as they are.
        this.mode = kind;
      },
    };
    const tools = [questions.tool(this.events)];
    // Without a project there are no tools for planning, matching create(), which enters planning
    // only with one.
    if (params.projectPath) {
      tools.push(
        enterPlanTool(planning),
        submitTool(planning, 'plan'),
        submitTool(planning, 'goal'),
      );
    }
    const start = createSubagentStarter(
      {
        params,
        target: this.target,
        delegations,
        events: this.events,
        signal,
        stop: this.stop,
        mode: () => this.mode,
        // A subagent gets the project's tools anew, bound to its own conversation and to an origin
        // of its own.
        tools: (own, conversation) =>
          project.of(() => {
            const origin = this.origin();
            // The stricter of both permissions holds, so a subagent can be given less than its
            // parent but never more.
            return { ...origin, permissionMode: stricterPermission(origin.permissionMode, own) };
          }, conversation),
        // Called on changes of a subagent; shows nothing unless the agent is waiting just then.
        changed: () => this.showWaiting(),
      },
      host,
    );
    return [
      ...tools,
      ...taskTools({
        definitions: params.subagents,
        modelKeys: params.subagentModelKeys,
        delegations,
        start,
        earlier: (id) => earlierDelegation(id, { host, sessionId: params.sessionId, signal }),
        wait: (subagents, timeoutMs) => this.wait(subagents, timeoutMs),
      }),
    ];
  }

  /**
   * Made afresh for each call, as the mode in it may have changed since the last one.
   */
  private origin() {
    const { params, permissionMode } = this.options;
    const { sessionId, commandShell } = params;
    const { turnId } = this.events.origin;
    return { sessionId, turnId, mode: this.mode, permissionMode, commandShell: commandShell.id };
  }

  /** Waits for the subagents, but no longer than until the user writes or wants the turn to stop. */
  private async wait(subagents: readonly Delegation[], timeoutMs = Number.POSITIVE_INFINITY) {
    // Those that have already ended drop out; when none is left there is nothing to wait for or to
    // show.
    const running = this.options.delegations.running.filter((one) => subagents.includes(one));
    if (running.length === 0) return;
    // A subagent that is held back would never be done.
    if (this.inbox.size === 0) for (const subagent of running) subagent.goOn();
    const done = new AbortController();
    // Three ways to cut the pause short: the turn is aborted, the user writes or stops, or the
    // subagents are done.
    const end = AbortSignal.any([this.signal, this.interruption(), done.signal]);
    this.waits += 1;
    this.showWaiting();
    await Promise.race([
      Promise.all(running.map(({ finished }) => finished)),
      pause(timeoutMs, end),
    ]);
    // Ends the pause when the subagents were faster, so that its timer does not run on.
    done.abort();
    this.waits -= 1;
    // Only an abort becomes an error. After a message, a stop or the time limit the caller goes on
    // and looks for itself what has finished.
    this.signal.throwIfAborted();
  }

  private showWaiting(): void {
    if (this.waits === 0) return;
    const { running } = this.options.delegations;
    if (running.length === 0) return;
    this.activity({
      phase: 'waiting-subagents',
      subagentCount: running.length,
      agents: running.map(({ definition, phase, lastToolName }) => ({
        name: definition.name,
        lastPhase: phase,
        lastToolName,
      })),
    });
  }

  private interruption(): AbortSignal {
    // Built anew for each wait, from the inbox signal as it is at that moment.
    return AbortSignal.any([this.inbox.arrived, this.stop]);
  }
}
