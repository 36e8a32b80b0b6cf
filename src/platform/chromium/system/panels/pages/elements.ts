/**
 * Builds the HTML elements that panel pages are made of, without a framework. `element` is the
 * base, which `icon` and `header` use for their own parts; nothing is attached to the document
 * here, that is left to the caller.
 */
type Properties = Partial<{
  className: string;
  textContent: string;
  title: string;
  role: string;
  tabIndex: number;
  disabled: boolean;
  type: string;
  value: string;
  id: string;
}>;

/** An element with its properties and what stands in it. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Properties = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  // These are properties of the DOM object, not attributes, hence `className`. They are set before
  // the children are added: `textContent` set afterwards would remove them.
  const made = Object.assign(document.createElement(name), properties);
  made.append(...children);
  return made;
}

const SHAPES = {
  question:
    '<circle cx="8" cy="8" r="6.5"/><path d="M6.2 6.2a1.9 1.9 0 1 1 2.7 1.7c-.6.3-.9.7-.9 1.3M8 11.4v.1"/>',
  info: '<circle cx="8" cy="8" r="6.5"/><path d="M8 7.4v3.8M8 4.8v.1"/>',
  warning: '<path d="M8 2 14.5 13.5h-13zM8 6.4v3.2M8 11.5v.1"/>',
  error: '<circle cx="8" cy="8" r="6.5"/><path d="m5.8 5.8 4.4 4.4m0-4.4-4.4 4.4"/>',
  folder: '<path d="M1.8 12.5v-9h4.4l1.5 1.8h6.5v7.2z"/>',
  file: '<path d="M3.5 1.8h5.6l3.4 3.4v9h-9zM9 1.8v3.5h3.5"/>',
  close: '<path d="m4 4 8 8m0-8-8 8"/>',
  up: '<path d="M8 13V3M4 7l4-4 4 4"/>',
  check: '<path d="m3.5 8.5 3 3 6-7"/>',
  more: '<path d="m6 4 4 4-4 4"/>',
};

/**
 * The shape's name also becomes a class, so that styles can tell icons apart.
 */
export function icon(shape: keyof typeof SHAPES): HTMLElement {
  const holder = element('span', { className: `icon ${shape}` });
  holder.setAttribute('aria-hidden', 'true');
  // Parsing the markup makes real SVG elements, which `document.createElement` would not. Only the
  // constants above may go in here; other text belongs in `textContent`.
  holder.innerHTML = `<svg viewBox="0 0 16 16">${SHAPES[shape]}</svg>`;
  return holder;
}

/** The panel's title, with the button that closes it. The window is moved by it. */
export function header(title: HTMLElement, close: () => void): HTMLElement {
  const button = element('button', { className: 'square' }, icon('close'));
  // For the pointer only: Tab passes over it, and it is hidden from screen readers.
  button.tabIndex = -1;
  button.setAttribute('aria-hidden', 'true');
  button.addEventListener('click', close);
  return element('header', {}, title, button);
}
