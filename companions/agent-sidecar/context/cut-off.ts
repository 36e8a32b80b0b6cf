import { saysApproved } from '#shared/chat';
import { factsOf } from '#shared/tools';
import type { ContextEntry, UserEntry } from './conversation.ts';

/** Stands for the agent's last word where it had none, whatever has ended its work. */
const STOPPED =
  'I was stopped here. Part of this may be done. I go on with it only when I am asked to.';
/** Stands there instead where the work has only made room for the next prompt. */
const INTERRUPTED = 'The next message came in between. Part of this may still have to be done.';

/** What `Task` answers when its subagent works on. It is read again when nothing works any more. */
export function atWork(id: string, isInBackground = false): string {
  const state = isInBackground
    ? `${id} works in the background.`
    : `The user wrote or wanted you to stop before ${id} had finished.`;
  return `${state} TaskWait brings its report, TaskStop ends its work.`;
}
const AT_WORK = [true, false].map((background) => new RegExp(`^${atWork('(.+)', background)}$`));

/** Begins the report of a subagent. */
export const reportHead = (id: string) => `## ${id}: `;

const CAN_GO_ON = 'TaskWait brings their reports, Task with `resume` has them go on.';

/** The subagents that the agent takes to be at work, although they have ended with its last turn. */
function lostSubagents(entries: readonly ContextEntry[]): string[] {
  const begin = entries.findLastIndex((entry) => entry.role === 'user' && entry.mode);
  const turn = entries.slice(begin + 1);
  if (turn.at(-1)?.text.includes(CAN_GO_ON)) return [];
  const calls = turn.flatMap((entry) => (entry.role === 'assistant' ? entry.toolCalls : []));
  // Any other tool may bring the same words from a file.
  const tasks = new Set(calls.flatMap(({ id, name }) => (name === 'Task' ? id : [])));
  return turn.flatMap((entry) => {
    if (entry.role !== 'tool' || !tasks.has(entry.id)) return [];
    const id = AT_WORK.map((answer) => answer.exec(entry.text)?.[1]).find(Boolean);
    return id && !turn.some(({ text }) => text.includes(reportHead(id))) ? id : [];
  });
}

/**
 * True when the agent has said its last word, or left that to the user by submitting a plan. One that
 * was approved is carried out `next`, unless that was stopped before the agent's first word.
 */
function isOver(entries: readonly ContextEntry[], next?: UserEntry): boolean {
  const last = entries.at(-1);
  if (!last) return true;
  if (last.role === 'assistant') {
    const isWhole = last.text.trim() !== '' && last.toolCalls.length === 0 && !last.cutOff;
    return isWhole && lostSubagents(entries).length === 0;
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
  const lost = lostSubagents(entries).join(', ');
  const why = next?.interrupts ? INTERRUPTED : STOPPED;
  const note = lost
    ? `(${why} These subagents have ended, too: ${lost}. ${CAN_GO_ON})`
    : `(${why})`;
  const last = entries.at(-1);
  if (last?.role === 'assistant' && last.toolCalls.length === 0) {
    const text = [last.text.trim(), note].filter(Boolean).join('\n\n');
    entries.splice(-1, 1, { role: 'assistant', id: last.id, text, toolCalls: [] });
  } else {
    entries.push({ role: 'assistant', id: '', text: note, toolCalls: [] });
  }
  return true;
}
