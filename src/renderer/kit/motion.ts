const TRAVEL = { duration: 240, easing: 'cubic-bezier(0.2, 0.7, 0.2, 1)' };

export const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Shows the way of an element that stands elsewhere all at once, `distance` below where it was. */
export function travelDown(element: Element, distance: number): void {
  if (Math.abs(distance) < 1 || prefersReducedMotion()) return;
  element.animate([{ transform: `translateY(${-distance}px)` }, { transform: 'none' }], TRAVEL);
}
