import type { Question } from '../content.ts';
import { element, icon } from './elements.ts';

/** A question with its buttons. The arrow keys walk between them; Enter presses the focused one. */
export function showQuestion(question: Question, choose: (button: number) => void): HTMLElement {
  const buttons = question.buttons.map((label, at) => {
    const isDefault = at === question.defaultId;
    const button = element('button', { textContent: label, className: isDefault ? 'main' : '' });
    button.addEventListener('click', () => choose(at));
    return button;
  });
  const row = element('div', { className: 'row end' }, ...buttons);
  row.addEventListener('keydown', ({ key }) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    if (!step) return;
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
  queueMicrotask(() => buttons[question.defaultId]?.focus());

  const message = element('h1', { textContent: question.message, id: 'message' });
  const detail = element('p', { textContent: question.detail, id: 'detail' });
  const text = element('div', { className: 'text' }, icon(question.type), message);
  if (question.detail) text.append(detail);
  const shown = element('main', { className: 'dialog', role: 'alertdialog' }, text, row);
  shown.setAttribute('aria-labelledby', 'message');
  shown.setAttribute('aria-describedby', 'detail');
  return shown;
}
