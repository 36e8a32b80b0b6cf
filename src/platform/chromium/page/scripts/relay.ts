import type { createCopies } from '#shared/copies';
import type { createCrossing } from './crossing.ts';
import type { PageNode, PageWindow } from './dom.ts';

/**
 * Runs among the page's own scripts, before the first of them, and gives the page what the bridge
 * script exposes. The node over which both ends speak is in no document and in no variable that
 * the page could read. Runs in pages as source text.
 */
export function relay(
  window: PageWindow & { open?(address?: unknown): null },
  names: { meet: string; inward: string; outward: string },
  tools: { createCopies: typeof createCopies; createCrossing: typeof createCrossing },
): void {
  if (window.top !== window) return;
  const freeze = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    for (const field of Object.values(value)) freeze(field);
    return Object.freeze(value);
  };
  const meet = () => {
    window.removeEventListener(names.meet, meet);
    const port: PageNode = window.document.createElement('i');
    const crossing = tools.createCrossing(
      window,
      tools.createCopies(),
      port,
      names.inward,
      names.outward,
    );
    crossing.onOffer((kind, ...values) => {
      if (kind === 'expose') {
        const [name, value] = values;
        Object.defineProperty(window, String(name), { value: freeze(value), enumerable: true });
      } else if (kind === 'open') {
        const [open] = values as [(address: string) => void];
        window.open = (address = '') => {
          // Nothing is an empty page, and not this one again.
          open(new URL(String(address || 'about:blank'), window.location.href).href);
          return null;
        };
      }
    });
    window.dispatchEvent(new window.MouseEvent(`${names.meet}-at`, { relatedTarget: port }));
  };
  window.addEventListener(names.meet, meet);
}
