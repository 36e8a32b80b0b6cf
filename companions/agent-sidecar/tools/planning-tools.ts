/*
 * Takes an agent from acting into planning, and from planning to a proposal that the user decides
 * on. Entering registers the kind with the host, emits the planning state and then tells the owner
 * of the turn. Submitting checks that the session plans for the right kind, hands the text to the
 * host, emits the state that comes back and ends the turn. The mode is asked for anew in each
 * call, because it can change while the same tools stay in use.
 */
import * as z from 'zod';
import { type ProposalKind, type SessionMode, submissionText } from '#shared/chat';
import { CodedError, ErrorCodes, stableCode } from '#shared/errors';
import type { SidecarTool } from '#shared/tools';
import type { AgentEvents } from '../agent/events.ts';
import { planningRules } from '../prompts/planning.ts';
import type { HostCall } from '../protocol/host.ts';
import { type AgentTool, defineTool } from './tool.ts';

export interface PlanningOptions {
  host: HostCall;
  events: AgentEvents;
  /**
   * A function and not a value: EnterPlan can change the mode in the middle of a turn, and a
   * submit tool built before that has to see the change.
   */
  mode(): SessionMode;
  /** The turn plans from now on. */
  entered(kind: ProposalKind): void;
}

/**
 * Here text describes the "plan" argument to the model, while description is about the tool as a
 * whole.
 */
interface Wording {
  name: SidecarTool;
  description: string;
  text: string;
}

const SUBMIT: Record<ProposalKind, Wording> = {
  plan: {
    name: 'SubmitPlan',
    description:
      'Puts the finished plan before the user, who approves or rejects it. This ends your turn: the work starts only after the approval.',
    text: 'The whole plan in Markdown: what will be different afterwards, the steps in order with the files they touch, how it will be checked, and what is left open.',
  },
  goal: {
    name: 'SubmitGoal',
    description:
      'Puts the goal before the user, who approves or rejects it. This ends your turn: after the approval you work by yourself until the goal is reached.',
    text: 'The goal in Markdown: the outcome, how anyone can check that it is reached, the limits to keep, and when to stop and ask.',
  },
};

/** Lets the user be asked for an approval later, and tells the transcript that planning goes on. */
export async function enterPlanning(
  { host, events }: Pick<PlanningOptions, 'host' | 'events'>,
  kind: ProposalKind,
): Promise<void> {
  const { sessionId, turnId } = events.origin;
  try {
    await host('plans.enter', { sessionId, kind, turnId });
  } catch (error) {
    // Planning that is already active counts as entered, so the event below still goes out. Any
    // other failure leaves before it, and the transcript is not told of a state that the host
    // refused.
    if (stableCode(error) !== ErrorCodes.PLAN_ALREADY_ACTIVE) throw error;
  }
  events.emit({ type: 'planning_state', state: 'planning', kind });
}

/** The way into planning, for an agent that acts. */
export function enterPlanTool(options: PlanningOptions): AgentTool {
  return defineTool({
    name: 'EnterPlan',
    description:
      'Switches to planning: you look around without changing anything and put a plan before the user first. For work that is large, hard to undo, or that the user may want done differently; not for what can simply be done.',
    arguments: z.object({
      kind: z
        .enum(['plan', 'goal'])
        .default('plan')
        .describe('"goal" agrees on an outcome instead of on steps.'),
    }),
    async run({ kind }) {
      const mode = options.mode();
      // Whoever plans already only gets the rules again, for the mode that holds and not for the
      // kind asked for: a call with "plan" during "goal" answers with the goal rules and changes
      // nothing.
      if (mode !== 'agent') return { text: planningRules(mode) };
      await enterPlanning(options, kind);
      // Comes after the host has agreed. If enterPlanning throws, the turn goes on in its old
      // mode.
      options.entered(kind);
      return {
        text: `${planningRules(kind)} This holds until the user has approved or rejected it.`,
      };
    },
  });
}

export function submitTool({ host, events, mode }: PlanningOptions, kind: ProposalKind): AgentTool {
  const { name, description, text } = SUBMIT[kind];
  return defineTool({
    name,
    description,
    arguments: z.object({
      title: z.string().trim().min(1).describe('A few words.'),
      question: z
        .string()
        .trim()
        .min(1)
        .describe('What the user is asked to approve, in one sentence.'),
      plan: z.string().trim().min(1).describe(text),
    }),
    async run({ title, question, plan }, { toolCallId }) {
      const present = mode();
      // Each submit tool serves one kind and refuses in any other mode, before the host hears of
      // it. The refusal names the call that fits: SubmitPlan answers "Call EnterPlan first." to an
      // agent that acts, and "Call SubmitGoal." to one that plans a goal.
      if (present !== kind) {
        const [code, right] =
          present === 'agent'
            ? [ErrorCodes.PLAN_NOT_ACTIVE, 'EnterPlan first']
            : [ErrorCodes.PLAN_KIND_MISMATCH, SUBMIT[present].name];
        throw new CodedError(code, `This is not the time. Call ${right}.`);
      }
      const { sessionId, turnId = '' } = events.origin;
      const { proposal, state } = await host('plans.submit', {
        sessionId,
        turnId,
        toolCallId,
        kind,
        title,
        question,
        plan,
      });
      const { id: proposalId, artifact, version } = proposal;
      // State, id, artifact and version come from the host's answer, so the event can only follow
      // it. When the host refuses, none is emitted.
      events.emit({
        type: 'planning_state',
        state,
        proposalId,
        kind,
        title,
        question,
        artifact,
        version,
      });
      return {
        text: submissionText(proposal),
        details: { proposalId, kind, title, path: artifact.relativePath, version },
        endsTurn: true,
      };
    },
  });
}
