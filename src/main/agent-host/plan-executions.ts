import {
  normalizeGlobalPermissionMode,
  normalizeProposalKind,
  type PlanArtifact,
  type PlanExecution,
} from '#shared/chat';
import { record, trimmed } from '#shared/values';

const STATES = ['queued', 'running', 'completed', 'interrupted'] as const;

function artifactFromUnknown(value: unknown): PlanArtifact | null {
  const { relativePath, sha256, sizeBytes } = record(value) ?? {};
  return typeof relativePath === 'string' &&
    typeof sha256 === 'string' &&
    typeof sizeBytes === 'number'
    ? { relativePath, sha256, sizeBytes }
    : null;
}

/** An execution as host-core answers it; null when it lacks what the agent needs to carry it out. */
export function planExecutionFromUnknown(value: unknown): PlanExecution | null {
  const row = record(value) ?? {};
  const id = trimmed(row.id);
  const proposalId = trimmed(row.proposalId);
  const sessionId = trimmed(row.sessionId);
  const artifact = artifactFromUnknown(row.artifact);
  const { plan, title, question } = row;
  if (!id || !proposalId || !sessionId || !artifact) return null;
  if (typeof plan !== 'string' || typeof title !== 'string' || typeof question !== 'string') {
    return null;
  }
  return {
    id,
    proposalId,
    sessionId,
    kind: normalizeProposalKind(row.kind),
    plan,
    title,
    question,
    artifact,
    targetPermissionMode: normalizeGlobalPermissionMode(row.targetPermissionMode),
    state: STATES.find((state) => state === row.state) ?? 'queued',
  };
}

/** The execution that an answer holds or is. */
export function executionFromResponse(answer: unknown): PlanExecution | null {
  return planExecutionFromUnknown(record(answer)?.execution ?? answer);
}

/** The valid executions of an answer that holds a list or is one. */
export function executionListFromResponse(answer: unknown): PlanExecution[] {
  const list = Array.isArray(answer) ? answer : record(answer)?.executions;
  return Array.isArray(list) ? list.flatMap((row) => planExecutionFromUnknown(row) ?? []) : [];
}
