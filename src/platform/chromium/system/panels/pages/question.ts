import type { Question } from '../content.ts';
import { element, header, icon } from './elements.ts';

/** The window may come up under a pointer whose next press is meant for what was there before. */
const UNASKED_MS = 500;

/** A question with its buttons. The arrow keys walk between them; Enter presses the focused one. */
export function showQuestion(question: Question, choose: (button: number) => void): HTMLElement {
  const { type, defaultId, cancelId } = question;
  const classOf = (at: number) => {
    if (at === cancelId && question.buttons.length > 1) return 'quiet';
    if (at === defaultId) return 'main';
    // When Enter takes the way back, the other button is the risky one.
    return type === 'warning' && defaultId === cancelId ? 'danger' : 'outlined';
  };
  const shownAt = performance.now();
  const buttons = question.buttons.map((label, at) => {
    const button = element('button', { textContent: label, className: classOf(at) });
    button.addEventListener('click', ({ detail, timeStamp }) => {
      const isByPointer = detail > 0;
      if (!isByPointer || timeStamp - shownAt > UNASKED_MS) choose(at);
    });
    return button;
  });
  const row = element('div', { className: 'row end' }, ...buttons);
  row.addEventListener('keydown', ({ key }) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    if (!step) return;
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
  queueMicrotask(() => buttons[defaultId]?.focus());

  const message = element('h1', { textContent: question.message, id: 'message' });
  const detail = element('p', { textContent: question.detail, id: 'detail' });
  const shown = element('main', { className: 'dialog', role: 'alertdialog' });
  shown.append(header(message, () => choose(cancelId)));
  if (type === 'warning' || type === 'error') shown.append(icon(type));
  if (question.detail) shown.append(detail);
  shown.append(row);
  shown.setAttribute('aria-labelledby', 'message');
  shown.setAttribute('aria-describedby', 'detail');
  return shown;
}
