import { type RefObject, useContext, useLayoutEffect } from 'react';
import { prefersReducedMotion, travelDown } from '#renderer/kit';
import { FollowContext } from './follow-context.ts';

/** The rows before an element that are in the window, or have just come into it. */
export function* rowsBefore(element: Element): Generator<Element> {
  let row = element.previousElementSibling;
  for (; row && row.getBoundingClientRect().bottom > 0; row = row.previousElementSibling) yield row;
}

/** The line of a step and what stands above it in the window, in its turn and before that. */
function* linesDownTo(step: Element, turn: Element): Generator<Element> {
  if (step.firstElementChild) yield step.firstElementChild;
  for (let around: Element | null = step; around; around = around.parentElement) {
    yield* rowsBefore(around);
    if (around === turn) return;
  }
}

/** Call it right before the body of a step goes: what stands above comes down calmly, if it has to. */
function comeDownAfter(body: Element): void {
  const step = body.parentElement;
  const turn = step?.closest('.assistant-turn[aria-busy]');
  if (!step || !turn?.checkVisibility() || prefersReducedMotion()) return;
  const { top } = turn.getBoundingClientRect();
  const before = (step.closest('.steps') ?? step).previousElementSibling;
  // An observer is called once before the next frame is drawn, after the one that keeps the end of
  // the conversation in view.
  const drawing = new ResizeObserver(() => {
    drawing.disconnect();
    // The end of a turn folds all of its steps, which has a motion of its own.
    if (!turn.ariaBusy) return;
    const fallen = turn.getBoundingClientRect().top - top;
    // A step that stood alone is drawn anew when another one comes: as the first of their group.
    const now = step.isConnected ? step : before?.nextElementSibling?.querySelector('.tool-row');
    if (fallen < 1 || !now) return;
    for (const line of [...linesDownTo(now, turn)]) travelDown(line, fallen);
  });
  drawing.observe(turn);
}

/**
 * Steps of a running turn close when the next one begins. At the end of a conversation, what stands
 * above them then comes down; where the user reads or has closed the step, nothing is moved.
 */
export function useCalmClosing(bodyRef: RefObject<HTMLElement | null>): void {
  const { isFollowing } = useContext(FollowContext);
  useLayoutEffect(() => {
    const { current: body } = bodyRef;
    return () => {
      if (body && isFollowing()) comeDownAfter(body);
    };
  }, [bodyRef, isFollowing]);
}
