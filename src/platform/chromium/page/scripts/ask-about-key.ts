import type { KeyPress } from '../../../contract/pages.ts';
import type { PageWindow } from './dom.ts';

export interface KeyQuestion {
  /** The address for questions about keys, and the status of the answer that keeps one. */
  keyPath: string;
  keyIsKept: number;
  /** The header of that question, and what it has to say. */
  secretHeader: string;
  secret: string;
}

/**
 * Whether the main process keeps a key from the page. The page must know at once, so it waits for the
 * answer. Runs in pages as source text.
 */
export function askAboutKey(window: PageWindow, question: KeyQuestion, press: KeyPress): boolean {
  try {
    const query = Object.entries(press).map(([name, value]) => `${name}=${value}`);
    const request = new window.XMLHttpRequest();
    request.open('GET', `${question.keyPath}?${query.join('&')}`, false);
    request.setRequestHeader(question.secretHeader, question.secret);
    request.send();
    return request.status === question.keyIsKept;
  } catch {
    return false;
  }
}
