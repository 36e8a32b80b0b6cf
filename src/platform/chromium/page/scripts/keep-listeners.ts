import type { PageWindow } from './dom.ts';

/**
 * Has the listeners of these scripts outlast `document.open()`, by which a page that writes itself anew
 * takes all of them away. Runs in pages as source text.
 */
export function keepListeners(window: PageWindow): void {
  const added: (() => void)[] = [];
  for (const node of [window, window.document]) {
    const add = node.addEventListener.bind(node);
    node.addEventListener = (...listener: Parameters<typeof add>) => {
      if (!listener[2]?.once) added.push(() => add(...listener));
      add(...listener);
    };
  }
  const rewritten = new window.MutationObserver(() => {
    // One that is still there is not added a second time.
    for (const add of added) add();
  });
  rewritten.observe(window.document, { childList: true });
}
