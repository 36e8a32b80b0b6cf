import { vi } from 'vitest';
import type { Page } from '#platform';

/** Somebody who looks at the window and presses what they find there. Each step waits until it can be done. */
export function createWindowUser(page: () => Page) {
  /** Waits for an element with this text that lets something be done with it. */
  const withElement = (selector: string, text: string, action = '') =>
    vi.waitFor(async () => {
      const isDone = await page().evaluate(`(() => {
        const found = [...document.querySelectorAll(${JSON.stringify(selector)})]
          .find((element) => element.textContent.includes(${JSON.stringify(text)}) && !element.disabled);
        return Boolean(found) && found${action} !== false;
      })()`);
      if (!isDone) throw new Error(`There is no ${selector} with "${text}"`);
    });
  const press = (selector: string, text = '') => withElement(selector, text, '.click()');
  const CLICK = `new MouseEvent('click', { bubbles: true, cancelable: true })`;
  return {
    see: (selector: string, text = '') => withElement(selector, text),
    press,
    /** Presses a button of a question, which refuses every press in its first moment. */
    answer: (selector: string, text = '') =>
      withElement(selector, text, `.dispatchEvent(${CLICK})`),
    /** Writes a prompt in the composer, and sends it. */
    async prompt(text: string) {
      await withElement('.composer-input', '', '.focus()');
      await page().evaluate(`document.execCommand('insertText', false, ${JSON.stringify(text)})`);
      await press('.send-btn');
    },
    async type(selector: string, text: string) {
      await withElement(selector, '', '.focus()');
      const edit = `document.execCommand('insertText', false, ${JSON.stringify(text)})`;
      await page().evaluate(`document.execCommand('selectAll'), ${edit}`);
    },
    waitUntilGone: (selector: string) =>
      vi.waitFor(async () => {
        const found = `Boolean(document.querySelector(${JSON.stringify(selector)}))`;
        if (await page().evaluate(found)) throw new Error(`${selector} is still there`);
      }),
  };
}
