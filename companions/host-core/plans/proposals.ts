/*
 * Keeps the plans and goals proposed in each session, one table row apiece, along with the
 * execution that an approval starts. A row is inserted as pending; approving it adds an execution
 * id, a permission mode and the state "queued", and later state changes find the row by that
 * execution id. The state has to be "running" before the turn is announced, because the turn is
 * tied only to a running execution that has none yet. Reads that yield a proposal share one
 * SELECT, whose flat rows are split into the proposal and, where approved, its execution.
 */
import { randomUUID } from 'node:crypto';
import type {
  PermissionMode,
  PlanArtifact,
  PlanExecution,
  PlanProposal,
  ProposalKind,
} from '#shared/chat';
import type { Core } from '../core.ts';
import { present } from '../database/rows.ts';

/**
 * A row as SELECT names its columns. The last three fields stay null until an approval fills them
 * together.
 */
interface ProposalRow {
  id: string;
  sessionId: string;
  turnId: string;
  toolCallId: string;
  kind: ProposalKind;
  status: PlanProposal['status'];
  title: string;
  question: string;
  plan: string;
  artifact: string;
  version: number;
  createdAt: string;
  updatedAt: string;
  executionId: string | null;
  executionState: PlanExecution['state'] | null;
  permissionMode: PermissionMode | null;
}

export type NewProposal = Pick<
  PlanProposal,
  'turnId' | 'toolCallId' | 'kind' | 'title' | 'question' | 'plan' | 'artifact'
>;

/** A proposal with what an approval of it allows. */
export interface StoredProposal {
  proposal: PlanProposal;
  execution?: PlanExecution;
}

/** The plans and goals that agents proposed, with the executions of the approved ones. */
export interface Proposals {
  find(id: string): StoredProposal | undefined;
  ofExecution(executionId: string): StoredProposal | undefined;
  /** The session's newest one, and those that wait for an answer or are carried out. */
  ofSession(session: number): StoredProposal[];
  /** Of all sessions, those that wait for an answer or are carried out; oldest first. */
  open(): StoredProposal[];
  insert(session: number, proposal: NewProposal): StoredProposal;
  settle(id: string, status: PlanProposal['status']): void;
  /** Marks it as approved and queues its execution. */
  approve(id: string, permissionMode: PermissionMode): void;
  /** Changes what the approval allows. */
  permit(id: string, permissionMode: PermissionMode): void;
  setExecutionState(executionId: string, state: PlanExecution['state']): void;
  /** A turn of the session has begun; it carries out what was claimed just before. */
  turnBegan(session: number, turnId: string): void;
  /** The turn that carries out what was approved, once that has begun. */
  executionTurn(id: string): string | undefined;
  /** The permission mode of the approval, while the turn that carries it out runs. */
  runningPermission(session: number): PermissionMode | undefined;
}

/**
 * The table refers to a session by its number, while callers get the session's id, hence the join.
 * Conditions appended to this text must use the alias p, since both tables have a number and an
 * id.
 */
const SELECT = `
  SELECT p.id, s.id AS sessionId, p.turn_id AS turnId, p.tool_call_id AS toolCallId, p.kind,
    p.status, p.title, p.question, p.plan, p.artifact, p.version, p.created_at AS createdAt,
    p.updated_at AS updatedAt, p.execution_id AS executionId, p.execution_state AS executionState,
    p.permission_mode AS permissionMode
  FROM proposals p JOIN sessions s ON s.number = p.session`;

/**
 * The outer parentheses keep the OR together wherever this is put beside an AND. An approved
 * proposal drops out once its execution is neither queued nor running.
 */
const OPEN = "(p.status = 'pending' OR p.execution_state IN ('queued', 'running'))";

/**
 * A status without an entry here, such as pending, leaves the proposal without an action.
 */
const ACTIONS: Partial<Record<PlanProposal['status'], PlanProposal['action']>> = {
  approved: 'approve',
  rejected: 'reject',
};

/**
 * Takes the permission mode off the row first, so that it appears only in the execution, as
 * targetPermissionMode, and not in the proposal.
 */
function stored({ permissionMode, ...row }: ProposalRow): StoredProposal {
  const artifact: PlanArtifact = JSON.parse(row.artifact);
  const action = ACTIONS[row.status];
  // The parsed artifact comes after the spread because it has to replace the JSON text of the same
  // name in the row.
  const proposal = { ...present(row), artifact, ...(action && { action }) };
  const { executionId, executionState } = row;
  // One UPDATE writes all three, so a row that lacks one has not been approved and yields a
  // proposal alone.
  if (!executionId || !executionState || !permissionMode) return { proposal };
  const { sessionId, kind, plan, title, question } = row;
  const execution: PlanExecution = {
    id: executionId,
    proposalId: row.id,
    sessionId,
    kind,
    plan,
    title,
    question,
    artifact,
    targetPermissionMode: permissionMode,
    state: executionState,
  };
  return { proposal, execution };
}

export function createProposals({ database, now }: Core): Proposals {
  const byId = database.prepare<[string], ProposalRow>(`${SELECT} WHERE p.id = ?`);
  const byExecution = database.prepare<[string], ProposalRow>(`${SELECT} WHERE p.execution_id = ?`);
  const open = database.prepare<[], ProposalRow>(`${SELECT} WHERE ${OPEN} ORDER BY p.number`);
  // The session number is bound twice, for the outer condition and for the subquery. If a session
  // has proposals 4 (running), 5 (rejected) and 6 (rejected), the result is 4 and 6: the first is
  // open, the last is the newest.
  const ofSession = database.prepare<[number, number], ProposalRow>(`
    ${SELECT} WHERE p.session = ? AND (${OPEN}
      OR p.number = (SELECT max(number) FROM proposals WHERE session = ?)) ORDER BY p.number`);
  // The version is counted within the session, before the new row is in: with two proposals there
  // already, the next gets version 3. Both timestamps take the same value.
  const insert = database.prepare(`
    INSERT INTO proposals (id, session, turn_id, tool_call_id, kind, status, title, question, plan,
      artifact, version, created_at, updated_at)
    VALUES (@id, @session, @turnId, @toolCallId, @kind, 'pending', @title, @question, @plan,
      @artifact, (SELECT count(*) + 1 FROM proposals WHERE session = @session), @at, @at)`);
  const settle = database.prepare<[string, string, string]>(
    'UPDATE proposals SET status = ?, updated_at = ? WHERE id = ?',
  );
  const approve = database.prepare(`
    UPDATE proposals SET status = 'approved', execution_id = @executionId,
      execution_state = 'queued', permission_mode = @permissionMode, updated_at = @at
    WHERE id = @id`);
  const permit = database.prepare<[string, string, string]>(
    'UPDATE proposals SET permission_mode = ?, updated_at = ? WHERE id = ?',
  );
  const progress = database.prepare<[string, string, string]>(
    'UPDATE proposals SET execution_state = ?, updated_at = ? WHERE execution_id = ?',
  );
  // Only an execution without a turn is bound, so later turns of the session don't take over one
  // that already has its turn. If nothing was set to "running" beforehand, this changes no row.
  const bind = database.prepare<[string, number]>(`
    UPDATE proposals SET execution_turn_id = ?
    WHERE session = ? AND execution_state = 'running' AND execution_turn_id IS NULL`);
  // Both the execution and its turn must be running. Before the turn is bound the join finds
  // nothing, and after the turn has ended its status no longer matches, so the mode does not carry
  // over to other turns.
  const running = database.prepare<[number], { permissionMode: PermissionMode }>(`
    SELECT p.permission_mode AS permissionMode
    FROM proposals p JOIN turns t ON t.id = p.execution_turn_id
    WHERE p.session = ? AND p.execution_state = 'running' AND t.status = 'running'`);
  // With pluck, a read gives the bare column value: null while no turn is bound, and undefined for
  // an unknown id.
  const executionTurn = database
    .prepare<[string], string | null>('SELECT execution_turn_id FROM proposals WHERE id = ?')
    .pluck();
  const at = () => now().toISOString();
  const one = (row: ProposalRow | undefined) => row && stored(row);

  return {
    find: (id) => one(byId.get(id)),
    ofExecution: (executionId) => one(byExecution.get(executionId)),
    ofSession: (session) => ofSession.all(session, session).map(stored),
    open: () => open.all().map(stored),
    insert(session, proposal) {
      const id = randomUUID();
      const artifact = JSON.stringify(proposal.artifact);
      // The later keys win over the spread: the artifact is bound as JSON text, since SQLite can't
      // bind an object.
      insert.run({ ...proposal, id, session, artifact, at: at() });
      // Reads the row back because the version and the session's id are known only to the
      // database.
      const row = byId.get(id);
      if (!row) throw new Error('the proposal was not stored');
      return stored(row);
    },
    settle: (id, status) => settle.run(status, at(), id),
    approve: (id, permissionMode) =>
      approve.run({ id, permissionMode, executionId: randomUUID(), at: at() }),
    permit: (id, permissionMode) => permit.run(permissionMode, at(), id),
    setExecutionState: (executionId, state) => progress.run(state, at(), executionId),
    turnBegan: (session, turnId) => bind.run(turnId, session),
    // Turns the null of an unbound row into undefined, so that callers see one kind of absence.
    executionTurn: (id) => executionTurn.get(id) ?? undefined,
    runningPermission: (session) => running.get(session)?.permissionMode,
  };
}
