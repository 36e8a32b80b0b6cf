import type { InvokeInternal } from '#main/core';
import type { SessionWindow } from '#shared/chat';
import { CodedError } from '#shared/errors';

/** The conversation that a command is about. */
export interface PhoneContext {
  projectPath: string;
  /** Fails once the phone has gone on. */
  guard(): void;
}

export interface CommandBackend {
  invoke: InvokeInternal;
  /** The sessions have changed. */
  changed(): void;
}

/** Waits for an answer, and fails when the phone has gone on meanwhile. */
export async function guarded<Answer>(
  { guard }: Pick<PhoneContext, 'guard'>,
  answer: Promise<Answer>,
): Promise<Answer> {
  const value = await answer;
  guard();
  return value;
}

/** The agent has submitted a plan there, and does nothing before the user decides. */
export const isPlanWaiting = ({ planningState }: SessionWindow): boolean =>
  planningState === 'awaiting_approval';

/** The phone's conversation. "NOT_FOUND" when it is gone, or is another one by now. */
export async function readPhoneSession(
  invoke: InvokeInternal,
  context: PhoneContext & { sessionId: string },
): Promise<SessionWindow> {
  const request = { id: context.sessionId, messageLimit: 1, contentLimit: 1024 };
  const { session } = await guarded(context, invoke('sessionGet', request));
  const isOfProject = session?.projectPath === context.projectPath;
  if (!isOfProject || (session.mode !== 'agent' && !isPlanWaiting(session))) {
    throw new CodedError('NOT_FOUND', 'Phone session changed');
  }
  return session;
}

export async function assertAtRest(
  invoke: InvokeInternal,
  context: PhoneContext & { sessionId: string },
): Promise<void> {
  const session = await readPhoneSession(invoke, context);
  const { status } = await guarded(context, invoke('agentGetStatus', context.sessionId));
  if (status.isRunning || status.pendingToolConfirmations > 0 || isPlanWaiting(session)) {
    throw new CodedError('AGENT_BUSY', 'Phone session busy');
  }
}
