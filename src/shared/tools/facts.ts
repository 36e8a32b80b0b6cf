import type { PermissionSentence, ProposalKind } from '#shared/chat';
import type { ErrorCode } from '#shared/errors';

/** How a tool's row in the transcript shows what it does. */
export type ToolKind =
  'delegate' | 'fetch' | 'read' | 'list' | 'search' | 'write' | 'edit' | 'fork' | 'run' | 'use';

/** The facts about a tool that every program knows. */
export interface ToolFacts {
  /** The program that does the work. */
  runsIn: 'host-core' | 'desktop' | 'sidecar';
  /**
   * The worst that a call does. A call that only reads is not remembered when it is cut off; the
   * same change of a file may fail three times, then the turn ends.
   */
  does: 'reads' | 'changes files' | 'runs programs' | 'spends' | 'delegates' | 'talks to the user';
  /** Calls of low risk change nothing that another call relies on, and run side by side. */
  risk: 'low' | 'medium' | 'high';
  /** Whether it works while the agent plans; else the code by which it is refused then. */
  whilePlanning: 'works' | ErrorCode;
  /** Its row in the transcript. Without it, the end of the tool's name tells. */
  row?: ToolKind;
  /**
   * Why the user is asked before a call that can do anything. For one that reads or changes a file,
   * the file decides.
   */
  asks?: PermissionSentence['key'];
  /** Its argument `path` names a file, whose folder may have instructions for the agent. */
  opensFile?: boolean;
  /** How long the work may take. Without it, a call has the time of any other request. */
  timeoutMs?: number;
  /** A call can bring a time-out of its own, by the same name. */
  takesTimeout?: boolean;
  /**
   * How long the desktop waits beyond `timeoutMs` for the user's answer, when it is not the usual
   * time.
   */
  marginMs?: number;
  /** Subagents can be given it. Those whose definition names no tools get the usual ones. */
  subagents?: 'usual' | 'on request';
  /** The proposal that the tool puts before the user for approval, which ends the turn. */
  submits?: ProposalKind;
  /** Values of the argument `action` that change nothing, and so work while the agent plans. */
  planSafeActions?: string[];
}

/**
 * The facts that a plugin or a server can tell of its own tool. The others hold for all of its
 * kind: whether the user is asked, above all, is not the tool's to say.
 */
export type ContributedFacts = Partial<
  Pick<ToolFacts, 'does' | 'risk' | 'opensFile' | 'planSafeActions'>
>;
