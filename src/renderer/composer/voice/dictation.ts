import { create } from 'zustand';
import { api, invoke } from '#renderer/foundation';
import { ACCOUNT_SIGNED_OUT_EVENT, getDraft } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { VoiceState } from '#shared/ipc';
import { foreignText, replaceInDraft } from '../editor/draft-editor.ts';

const IDLE: VoiceState = { phase: 'idle', durationSeconds: 0, volumeLevel: 0 };

/** The recording of this page, as the main process tells of it, or the failure of the last one. */
export const useDictation = create<VoiceState>()(() => IDLE);

const ACTIVE: readonly VoiceState['phase'][] = [
  'preparing',
  'starting',
  'listening',
  'transcribing',
];
export const isActivePhase = (phase: VoiceState['phase']) => ACTIVE.includes(phase);

/** The recording under way, and the draft that its words are for. */
let current: { id: string; draftKey: string } | undefined;

const show = (state: VoiceState) => useDictation.setState(state, true);

function end(state = IDLE): void {
  current = undefined;
  show(state);
}

/** Puts what was said at the end of the draft, as it is now. */
function addWords(draftKey: string, words: string): void {
  const { text } = getDraft(draftKey);
  const isFirst = text.trim() === '';
  const span = { start: isFirst ? 0 : text.length, end: text.length };
  replaceInDraft(draftKey, span, foreignText(isFirst ? words : ` ${words}`));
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
    end({ ...IDLE, phase: 'error', error: messageOf(error) || 'asr.errors.failed' });
  }
}

export async function startDictation(draftKey: string): Promise<void> {
  if (current) return;
  const requestId = crypto.randomUUID();
  current = { id: requestId, draftKey };
  show({ ...IDLE, phase: 'preparing' });
  await attempt(invoke('voiceStart', { requestId }));
}

/** Closes the microphone, and has what was said written down. */
export async function finishDictation(): Promise<void> {
  const state = useDictation.getState();
  if (!current || state.phase !== 'listening') return;
  show({ ...state, phase: 'transcribing' });
  await attempt(invoke('voiceStop', { requestId: current.id }), ({ text }) => complete(text));
}

/** Closes the microphone, and forgets what was said. Also takes a failure away. */
export function cancelDictation(): void {
  const requestId = current?.id;
  end();
  if (requestId === undefined) return;
  invoke('voiceCancel', { requestId }).catch((error) =>
    console.warn('Voice cancellation failed', error),
  );
}

/** Closes the microphone when another page lies over the draft. What was said so far is kept. */
export function leaveDictation(): void {
  const { phase } = useDictation.getState();
  if (phase === 'listening') void finishDictation();
  else if (phase !== 'transcribing') cancelDictation();
}

/** Follows the recordings for a draft. When the draft goes from the screen, its recording ends. */
export function followDictation(): () => void {
  const unfollow = api.onVoiceStateChanged(({ requestId, ...state }) => {
    if (requestId !== current?.id) return;
    // A recording can end by itself, and then nobody waits for its words.
    if (state.phase === 'done') complete(state.result?.text ?? '');
    else if (isActivePhase(state.phase)) show(state);
    else end(state);
  });
  window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, cancelDictation);
  return () => {
    unfollow();
    window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, cancelDictation);
    cancelDictation();
  };
}
