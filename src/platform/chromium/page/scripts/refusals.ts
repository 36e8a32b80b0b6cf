import type { PageWindow } from './dom.ts';
import type { PageMessage } from './messages.ts';

/**
 * Tells what the document's policy has kept it from loading, once for each origin. Runs in pages as
 * source text.
 */
export function tellRefusals(window: PageWindow, post: (message: PageMessage) => void): void {
  const told = new Set<string>();
  window.document.addEventListener('securitypolicyviolation', ({ blockedURI }) => {
    // Refusals without an address name their kind: "inline", "eval".
    if (!/^[a-z]+:/.test(blockedURI) || told.size > 100) return;
    const { origin } = new URL(blockedURI);
    if (told.has(origin)) return;
    told.add(origin);
    post(['refused', blockedURI]);
  });
}
