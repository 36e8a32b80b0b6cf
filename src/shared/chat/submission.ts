import type { PlanProposal } from './records.ts';

const OUTCOMES: Record<PlanProposal['status'], string> = {
  pending: 'The user decides now.',
  approved: 'The user has approved it.',
  rejected:
    'The user has rejected it. Carry out none of it; go by what the user says next, and ask when that leaves open what to do.',
  expired: 'The user did not decide in time. Carry out none of it.',
  interrupted: 'It was withdrawn before the user had decided. Carry out none of it.',
};

/**
 * The text that an agent reads as the result of the call which submitted a plan or goal. It grows
 * old with the user's decision: host-core then changes the stored row, and whoever has the
 * conversation in memory changes it there when "plans.changed" tells of the proposal, whose
 * `toolCallId` names the call.
 */
export const submissionText = ({
  artifact,
  status,
}: Pick<PlanProposal, 'artifact' | 'status'>): string =>
  `Submitted as ${artifact.relativePath}. ${OUTCOMES[status]}`;

export const saysApproved = (submissionText: string): boolean =>
  submissionText.endsWith(OUTCOMES.approved);
