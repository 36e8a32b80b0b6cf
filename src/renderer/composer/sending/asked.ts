import { findSession, firstPendingAsk, isAsked, isKeptHere, useAppStore } from '#renderer/store';
import type { AskToolRequest } from '#shared/chat';
import { type AskAnswer, askAnswersOf } from './ask-answers.ts';

/** Whoever sends something so soon after a question has come up has not read it. */
const READING_MS = 1000;

export interface UnsentAnswers {
  answers: AskAnswer[];
  /** The question on screen. */
  current: number;
}

type Request = Pick<AskToolRequest, 'requestId'>;

/** Unsent answers outlive the page as long as the question does: for the time of the window. */
const storageKey = ({ requestId }: Request) => `unsent-answers:${requestId}`;

export function unsentAnswers(request: Request): UnsentAnswers | undefined {
  const kept = sessionStorage.getItem(storageKey(request));
  return kept ? JSON.parse(kept) : undefined;
}

export const keepUnsentAnswers = (request: Request, answers: UnsentAnswers): void =>
  sessionStorage.setItem(storageKey(request), JSON.stringify(answers));

export const forgetUnsentAnswers = (request: Request): void =>
  sessionStorage.removeItem(storageKey(request));

let shown: { requestId: string; at: number } | undefined;

/** The user sees the questions from now on. */
export function questionsShown({ requestId }: Request): void {
  shown = { requestId, at: performance.now() };
}

const questionsInView = () => {
  const state = useAppStore.getState();
  return isAsked(state) ? firstPendingAsk(state.pendingAsks, state.activeSessionId) : undefined;
};

/** Whether the agent asks something in the session, and how what is sent there now is meant. */
export function askedIn(sessionId: string): 'answer' | 'unread' | undefined {
  const state = useAppStore.getState();
  const request = questionsInView();
  // Another machine takes no messages for a turn that runs.
  const isHere = sessionId === state.activeSessionId && isKeptHere(findSession(state, sessionId));
  if (!request || !isHere) return undefined;
  const isRead =
    shown?.requestId === request.requestId && performance.now() - shown.at >= READING_MS;
  return isRead ? 'answer' : 'unread';
}

/** Sends what was chosen on the questions: the message that follows takes them back. */
export async function sendChosenAnswers(): Promise<void> {
  const request = questionsInView();
  const answers = askAnswersOf((request && unsentAnswers(request)?.answers) ?? []);
  if (!request || answers.every((values) => values === null)) return;
  const { requestId, sessionId } = request;
  await useAppStore.getState().resolveAsk(sessionId, { requestId, sessionId, answers });
  forgetUnsentAnswers(request);
}
