import { create } from 'zustand';
import { api, invoke } from '#renderer/foundation';
import { ACCOUNT_SIGNED_OUT_EVENT, getDraft, replaceInDraft } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { VoiceState } from '#shared/ipc';
import { foreignText } from '../editor/draft-editor.ts';

const IDLE: VoiceState = { phase: 'idle', durationSeconds: 0, volumeLevel: 0 };

/** The recording of this page, as the main process tells of it, or the failure of the last one. */
export const useDictation = create<VoiceState>()(() => IDLE);

/** A new recording may begin only from these. */
const TERMINAL_VOICE_PHASES: readonly VoiceState['phase'][] = ['idle', 'done', 'error'];
export const isActivePhase = (phase: VoiceState['phase']) => !TERMINAL_VOICE_PHASES.includes(phase);

/** The last recording, until its words are there or given up, and the draft that they are for. */
let current: { id: string; draftKey: string } | undefined;

const show = (state: VoiceState) => useDictation.setState(state, true);

function end(): void {
  current = undefined;
  show(IDLE);
}

/** Puts what was said at the end of the draft, as it is now. */
function addWords(draftKey: string, words: string): void {
  const { text } = getDraft(draftKey);
  const isFirst = text.trim() === '';
  const span = { start: isFirst ? 0 : text.length, end: text.length };
  const gap = isFirst || /\s$/.test(text) ? '' : ' ';
  replaceInDraft(draftKey, span, foreignText(gap + words));
}

function complete(text: string): void {
  const { draftKey } = current ?? {};
  end();
  if (draftKey !== undefined && text) addWords(draftKey, text);
}

/** Whatever a call answers is of interest only as long as its recording is the current one. */
async function attempt<Answer>(
  call: Promise<Answer>,
  done: (answer: Answer) => void = () => {},
): Promise<void> {
  const own = current;
  try {
    const answer = await call;
    if (own === current) done(answer);
  } catch (error) {
    if (own !== current) return;
    const { durationSeconds } = useDictation.getState();
    const failure = messageOf(error) || 'asr.errors.failed';
    show({ ...IDLE, phase: 'error', durationSeconds, error: failure });
  }
}

export async function startDictation(draftKey: string): Promise<void> {
  if (isActivePhase(useDictation.getState().phase)) return;
  const requestId = crypto.randomUUID();
  current = { id: requestId, draftKey };
  show({ ...IDLE, phase: 'preparing' });
  await attempt(invoke('voiceStart', { requestId }));
}

/** Has what was said written down. */
async function transcribe(): Promise<void> {
  if (!current) return;
  show({ ...useDictation.getState(), phase: 'transcribing' });
  await attempt(invoke('voiceStop', { requestId: current.id }), ({ text }) => complete(text));
}

/** Closes the microphone, and has what was said written down. */
export async function finishDictation(): Promise<void> {
  if (useDictation.getState().phase === 'listening') await transcribe();
}

/** Whether the words of a recording that has failed are kept. */
export const canRetry = ({ phase, durationSeconds }: VoiceState) =>
  phase === 'error' && durationSeconds > 0;

/** Whether there is a recording whose words would be lost with its draft. */
export function isDictating(): boolean {
  const state = useDictation.getState();
  return isActivePhase(state.phase) || canRetry(state);
}

/** Has what was kept written down after all. */
export async function retryDictation(): Promise<void> {
  if (canRetry(useDictation.getState())) await transcribe();
}

function giveUp(problem: string): void {
  const requestId = current?.id;
  end();
  if (requestId === undefined) return;
  invoke('voiceCancel', { requestId }).catch((error) => console.warn(problem, error));
}

/** Closes the microphone, and forgets what was said. Also takes a failure away. */
export const cancelDictation = () => giveUp('Voice cancellation failed');

/** Ends the recording of a draft that leaves the screen. */
export const cleanUpDictation = () => giveUp('Voice cleanup failed');

/** Closes the microphone when another page lies over the draft. What was said so far is kept. */
export function leaveDictation(): void {
  const state = useDictation.getState();
  if (state.phase === 'listening') void finishDictation();
  else if (state.phase !== 'transcribing' && !canRetry(state)) cancelDictation();
}

/** Follows what the main process tells of recordings. */
export function followDictation(): () => void {
  const unfollow = api.onVoiceStateChanged(({ requestId, ...state }) => {
    if (requestId !== current?.id) return;
    // A recording can end by itself, and then nobody waits for its words.
    if (state.phase === 'done') complete(state.result?.text ?? '');
    else if (state.phase === 'idle') end();
    else show(state);
  });
  window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, cancelDictation);
  return () => {
    unfollow();
    window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, cancelDictation);
  };
}
