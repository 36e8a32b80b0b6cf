import './lit-rule.css';
import { useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from '#renderer/kit';

const TRAVEL = { duration: 240, easing: 'cubic-bezier(0.2, 0.7, 0.2, 1)' };

interface Span {
  top: number;
  height: number;
}

/**
 * The span from the first to the last running row; nothing where none runs, or none can be seen.
 */
function litSpan(turn: HTMLElement): Span | undefined {
  // The answer has no such rows, and may be too long to be searched with each of its words.
  const lit = [...turn.children]
    .filter((part) => !part.matches('.assistant-turn-fragment'))
    .flatMap((part) => [...part.querySelectorAll<HTMLElement>('[data-lit]')]);
  const isSeen = ({ offsetHeight }: HTMLElement) => offsetHeight > 0;
  const first = lit.find(isSeen);
  const last = lit.findLast(isSeen);
  if (!first || !last) return undefined;
  const { top } = first.getBoundingClientRect();
  const { bottom } = last.getBoundingClientRect();
  return { top: top - turn.getBoundingClientRect().top, height: bottom - top };
}

/** The light on the rule beside what runs. It belongs into its turn, and moves from step to step. */
export function LitRule() {
  const light = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = light.current;
    const turn = element?.parentElement;
    if (!element || !turn) return;
    let shown: Span | undefined;

    const move = (from: Span, to: Span) => {
      if (prefersReducedMotion()) return;
      const transform = `translateY(${from.top - to.top}px) scaleY(${from.height / to.height})`;
      element.animate([{ transform }, { transform: 'none' }], TRAVEL);
    };
    const place = () => {
      const span = litSpan(turn);
      element.classList.toggle('is-on', span !== undefined);
      if (span && (span.top !== shown?.top || span.height !== shown.height)) {
        element.style.top = `${span.top}px`;
        element.style.height = `${span.height}px`;
        // A row that grows by its output takes the light along; another row is travelled to.
        if (span.top !== shown?.top) move(shown ?? { ...span, height: 0 }, span);
      }
      shown = span;
    };
    const sizes = new ResizeObserver(place);
    sizes.observe(turn);
    // Many steps may begin and end within one frame. Each measurement would lay out the page.
    let frame = 0;
    const states = new MutationObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(place);
    });
    states.observe(turn, { attributeFilter: ['data-lit'], subtree: true });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      states.disconnect();
    };
  }, []);
  return <div ref={light} className="lit-rule" aria-hidden="true" />;
}
