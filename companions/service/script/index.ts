import type { ChatRequest } from '../chat/request.ts';
import { type Act, act, type Part, type Stage, say } from './acts.ts';
import { runErrand } from './errands.ts';
import { readInstructions } from './instructions.ts';
import { lastPicture } from './media.ts';
import { HELP } from './samples.ts';
import { toolFor, toolsWhile } from './tools.ts';
import { currentTurn, type Turn } from './turn.ts';

export type { Part, WebSearch } from './acts.ts';

/**
 * A model that follows instructions in plain words. It remembers no conversation: each request is
 * answered by playing the script of its newest instruction again, up to the first tool call that
 * has no result yet.
 */
export function createScriptedModel() {
  /** How often a failure that was ordered came about, by its place in a conversation. */
  const failures = new Map<string, number>();

  return (request: ChatRequest, reasons: boolean): Part[] => {
    const errand = runErrand(request);
    if (errand !== undefined) return [{ type: 'text', text: errand }];

    const turn = currentTurn(request.messages);
    const failureIsDue = (step: number, times: number) => {
      if (times === Number.POSITIVE_INFINITY) return true;
      const place = JSON.stringify([turn.place, step]);
      const before = failures.get(place) ?? 0;
      if (before < times) failures.set(place, before + 1);
      return before < times;
    };
    const { webSearch } = request;
    const tools = toolsWhile(turn.planning, request.tools);
    const stage = {
      tools,
      reasons,
      webSearch,
      askedToPlan: turn.askedToPlan,
      lastPicture: lastPicture(turn.place),
    };
    return play(script(turn, stage, failureIsDue), turn.done);
  };
}

/** The parts to send now: everything behind the last call that has its results. */
function play(act: Act, done: string[][]): Part[] {
  const rest = [...done];
  let parts: Part[] = [];
  let next = act.next();
  while (!next.done) {
    for (const part of next.value) {
      const goesOn = part.type === 'text' && parts.some(({ type }) => type === 'text');
      parts.push(goesOn ? { ...part, text: `\n\n${part.text}` } : part);
    }
    let results: string[] | undefined = [];
    if (next.value.some(({ type }) => type === 'call')) {
      results = rest.shift();
      if (!results) return parts;
      parts = [];
    }
    next = act.next(results);
  }
  return parts;
}

function* script(
  { text, images }: Turn,
  stage: Omit<Stage, 'failureIsDue'>,
  failureIsDue: (step: number, times: number) => boolean,
): Act {
  const { steps, unclear } = readInstructions(text);
  if (images > 0) {
    yield say(images === 1 ? 'I have your picture.' : `I have your ${images} pictures.`);
  }

  const isSmallTalk = /^\W*(?:hi|hello|hey|help|thanks?|thank you|what can you do)\b/i.test(text);
  if (steps.length === 0 && toolFor('plan', stage.tools) && !isSmallTalk && text) {
    steps.push({ do: 'plan', topic: text.split('\n')[0] ?? text });
    unclear.length = 0;
  }
  for (const [index, step] of steps.entries()) {
    yield* act(step, { ...stage, failureIsDue: (times) => failureIsDue(index, times) });
  }
  if (steps.length === 0) yield say(HELP);
  else if (unclear.length > 0) {
    yield say(
      `I did not understand “${unclear.join('” and “')}”. Say “help” to see what I can do.`,
    );
  }
}
