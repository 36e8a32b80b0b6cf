import { saysApproved } from '#shared/chat';
import { factsOf } from '#shared/tools';
import type { ContextEntry, UserEntry } from './conversation.ts';

/** Stands for the agent's last word where it had none, whatever has ended its work. */
const STOPPED =
  '(I was stopped here. Part of this may be done. I go on with it only when I am asked to.)';
/** The same where the work has only made room for the next prompt. */
const INTERRUPTED = '(The next message came in between. Part of this may still have to be done.)';

/**
 * True when the agent has said its last word, or left that to the user by submitting a plan. One that
 * was approved is carried out `next`, unless that was stopped before the agent's first word.
 */
function isOver(entries: readonly ContextEntry[], next?: UserEntry): boolean {
  const last = entries.at(-1);
  if (!last) return true;
  if (last.role === 'assistant') {
    return last.text.trim() !== '' && last.toolCalls.length === 0 && !last.cutOff;
  }
  if (last.role === 'user') return false;
  const reply = entries.findLast((entry) => entry.role === 'assistant');
  const submission = reply?.toolCalls.find(({ name }) => factsOf(name).submits);
  if (!submission) return false;
  const isCarriedOut = next?.kind === 'plan' || next?.kind === 'goal';
  const result = entries.findLast(({ id }) => id === submission.id);
  return isCarriedOut || !saysApproved(result?.text ?? '');
}

/**
 * Says at the end of the entries that the work on them was cut off, where it was. Without that, the
 * model takes up what the user has stopped, together with the next prompt, or lets go of what they
 * only interrupted. True when it was said.
 */
export function noteCutOff(entries: ContextEntry[], next?: UserEntry): boolean {
  if (isOver(entries, next)) return false;
  const note = next?.interrupts ? INTERRUPTED : STOPPED;
  const last = entries.at(-1);
  if (last?.role === 'assistant' && last.toolCalls.length === 0) {
    const text = [last.text.trim(), note].filter(Boolean).join('\n\n');
    entries.splice(-1, 1, { role: 'assistant', id: last.id, text, toolCalls: [] });
  } else {
    entries.push({ role: 'assistant', id: '', text: note, toolCalls: [] });
  }
  return true;
}
