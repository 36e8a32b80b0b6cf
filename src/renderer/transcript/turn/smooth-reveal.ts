import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';

const FRAME_MS = 1000 / 60;
/** Characters a second, where little is left to show. */
const READING_RATE = 60;
/** The number of waiting characters above which all of them show within half a second. */
const LARGE_BACKLOG = 30;
const DRAIN_PER_SECOND = 2;
/** A window that was out of sight does not jump ahead. */
const MAX_ELAPSED_MS = 100;

/** The page has most of its time for others, also where a text takes long to draw. */
const REST_PER_WORK = 3;
/** One slow step tells of a busy machine. More text in the next would make that slow, too. */
const SLOW_STEPS = 3;

/** How far a text that streams in has been shown. */
export interface Reveal {
  length: number;
  /** When it went on last; 0 while it rests. */
  steppedAt: number;
  /** A part of a character, from steps that were shorter than one. */
  carry: number;
}

export const revealed = (length: number): Reveal => ({ length, steppedAt: 0, carry: 0 });

/**
 * One frame of a text that is shown as it is read, however unevenly it arrives. Steps are at least
 * `pause` apart.
 */
export function revealStep(
  reveal: Reveal,
  textLength: number,
  now: number,
  pause = FRAME_MS - 1,
): Reveal {
  const backlog = textLength - reveal.length;
  if (backlog <= 0) return revealed(textLength);
  if (reveal.steppedAt === 0) return { ...reveal, steppedAt: now };
  const elapsed = now - reveal.steppedAt;
  if (elapsed < pause) return reveal;
  const rate = backlog > LARGE_BACKLOG ? DRAIN_PER_SECOND * backlog : READING_RATE;
  const due = reveal.carry + (rate * Math.min(elapsed, Math.max(pause, MAX_ELAPSED_MS))) / 1000;
  const added = Math.min(backlog, Math.floor(due));
  return { length: reveal.length + added, steppedAt: now, carry: due - Math.floor(due) };
}

/** The beginning of a text, never ending within a character. */
export function prefixOf(text: string, length: number): string {
  const last = text.charCodeAt(length - 1);
  const isHalf = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, isHalf ? length + 1 : length);
}

let query: MediaQueryList | undefined;
const reducedMotion = () => {
  query ??= matchMedia('(prefers-reduced-motion: reduce)');
  return query;
};

function subscribe(listener: () => void) {
  reducedMotion().addEventListener('change', listener);
  return () => reducedMotion().removeEventListener('change', listener);
}

export function usePrefersReducedMotion(): boolean {
  return useSyncExternalStore(subscribe, () => reducedMotion().matches);
}

/** A text as far as it is to be shown now. What was there at first is shown at once. */
export function useSmoothReveal(text: string, streaming: boolean, enabled: boolean): string {
  const [reveal, setReveal] = useState(() => revealed(text.length));
  const isRevealing = enabled && streaming;
  const hasBacklog = isRevealing && reveal.length < text.length;
  const { length } = text;
  if (!isRevealing && reveal.length !== length) setReveal(revealed(length));
  const pause = useRef(0);
  const lastWork = useRef<number[]>(Array(SLOW_STEPS).fill(0));
  const began = performance.now();
  // biome-ignore lint/correctness/useExhaustiveDependencies: what counts is how long more text takes
  useLayoutEffect(() => {
    lastWork.current = [...lastWork.current.slice(1), performance.now() - began];
    const work = Math.min(...lastWork.current);
    // Steps that fit into a frame follow one another by frames; a longer one is followed by a rest.
    pause.current = work > FRAME_MS ? REST_PER_WORK * work : FRAME_MS - 1;
  }, [reveal.length]);
  useEffect(() => {
    if (!hasBacklog) return;
    let frame = requestAnimationFrame(function step(now) {
      setReveal((current) => revealStep(current, length, now, pause.current));
      frame = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(frame);
  }, [hasBacklog, length]);
  // Reading a text that grows costs a copy of it. So it is read again only when all that was read
  // is shown.
  const read = useRef(text);
  const isReadOn =
    isRevealing && reveal.length < read.current.length && read.current.length <= length;
  if (!isReadOn) read.current = text;
  return isRevealing ? prefixOf(read.current, reveal.length) : text;
}
