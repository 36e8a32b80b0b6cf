import type { PageWindow } from './dom.ts';

/**
 * Has the listeners of these scripts outlast `document.open()`, by which a page that writes itself anew
 * takes all of them away. Runs in pages as source text.
 */
export function keepListeners(window: PageWindow): void {
  for (const node of [window, window.document]) {
    const add = node.addEventListener.bind(node);
    const kept: Parameters<typeof add>[] = [];
    node.addEventListener = (...listener: Parameters<typeof add>) => {
      const [type, hear, options] = listener;
      // Some listeners are taken away and added again with each event.
      const isKept = kept.some(
        (other) => other[0] === type && other[1] === hear && other[2]?.capture === options?.capture,
      );
      if (!isKept && !options?.once) kept.push(listener);
      add(...listener);
    };
    const rewritten = new window.MutationObserver(() => {
      // The browser adds no listener a second time that is still there.
      for (const listener of kept) add(...listener);
    });
    rewritten.observe(window.document, { childList: true });
  }
}
