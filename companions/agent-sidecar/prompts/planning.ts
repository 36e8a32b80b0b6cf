import type { ProposalKind, SessionMode } from '#shared/chat';

const RULES: Record<ProposalKind, string> = {
  plan: 'Change nothing: no file, no setting, nothing outside. Look around until you know how the task can be done and what could go wrong, and ask what only the user can decide. Then put the plan before the user with SubmitPlan; where there is no such tool, write it as your reply. The work begins after the approval.',
  goal: 'Change nothing yet. Find out what the user wants to have in the end and how anyone could check it; look into the project for that, and ask where it is unclear. Then put the goal before the user with SubmitGoal; where there is no such tool, write it as your reply. After the approval you work on it by yourself, so leave nothing vague: the outcome, the checks, the limits.',
};

/** How a model that has begun to plan is told. */
export const planningRules = (kind: ProposalKind): string => `You are planning now. ${RULES[kind]}`;

/** What a model has begun to plan by itself, by the result of its call. */
export const planningBegunBy = (result: string): ProposalKind | undefined =>
  (['plan', 'goal'] as const).find((kind) => result.startsWith(planningRules(kind)));

/**
 * Stands below the first prompt in another mode. Instructions and tools are the same in each: a
 * change there would make the user pay for the whole conversation again.
 */
export const modeNote = (mode: SessionMode): string =>
  mode === 'agent'
    ? '[The planning is over: you may change things again where the user asks for it.]'
    : `[${planningRules(mode)}]`;

/** For a tool that would change something. */
export const STILL_PLANNING =
  'You are planning: nothing is changed before the user has approved. Look around, and submit what you plan.';

/** For a subagent whose parent plans. */
export const PLANNING_PARENT =
  'The agent that asks you is planning. Change nothing: no file, no setting, nothing outside. Use commands only to look. When the task asks for a change, report what would have to change instead.';
