import { type RefObject, useLayoutEffect, useRef } from 'react';
import { travelDown } from '#renderer/kit';
import { rowsBefore } from '../scrolling/calm-closing.ts';

interface Places {
  header: number;
  /** The place of the answer behind the steps; their end, while there is none. */
  answer: number;
}

function placesOf(section: Element): Places {
  const { top, bottom } = section.getBoundingClientRect();
  return { header: top, answer: section.nextElementSibling?.getBoundingClientRect().top ?? bottom };
}

/** Stands in what may go, and is told at the last moment before. */
export function LastMoment({ onLeave }: { onLeave(): void }) {
  useLayoutEffect(() => onLeave, [onLeave]);
  return null;
}

/**
 * The steps of a turn fold when it is done. At the end of a conversation the answer stays in its
 * place, and what stands above the steps comes down to it; in a short one, the answer goes up.
 * Returns what has to be called before the steps go.
 */
export function useCalmFold(section: RefObject<HTMLElement | null>, isActive: boolean) {
  const before = useRef<Places>(undefined);
  const wasActive = useRef(isActive);
  useLayoutEffect(() => {
    const hasEnded = wasActive.current && !isActive;
    wasActive.current = isActive;
    const { current: left } = before;
    before.current = undefined;
    const { current: element } = section;
    const turn = element?.parentElement;
    if (!hasEnded || !left || !element || !turn) return;
    const now = placesOf(element);
    const fallen = now.header - left.header;
    for (const row of [element, ...rowsBefore(turn)]) travelDown(row, fallen);
    const risen = now.answer - left.answer;
    for (let row = element.nextElementSibling; row; row = row.nextElementSibling) {
      travelDown(row, risen);
    }
  });
  return useRef(() => {
    if (section.current) before.current = placesOf(section.current);
  }).current;
}
