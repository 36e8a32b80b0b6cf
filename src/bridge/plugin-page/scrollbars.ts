/**
 * Puts one style element into the page and marks whatever scrolls with an attribute until 300 ms
 * after its last scroll event, so that the style can show its thumb.
 */
const ID = 'wexa-plugin-scrollbars';
const SHOWN_MS = 300;

const thumb = (strength: number) =>
  `background: color-mix(in srgb, currentcolor ${strength}%, transparent);`;

/** Thin, and only there while one scrolls or points at what scrolls, as in the application. */
const STYLE = `
  ::-webkit-scrollbar { width: 6px; height: 6px; }
  ::-webkit-scrollbar-track, ::-webkit-scrollbar-corner { background: transparent; }
  ::-webkit-scrollbar-thumb { border-radius: 3px; background: transparent; }
  :is(:hover, :focus-within, [data-scrolling])::-webkit-scrollbar-thumb { ${thumb(16)} }
  ::-webkit-scrollbar-thumb:is(:hover, :active) { ${thumb(28)} }`;

export function installPluginScrollbarStyle(): void {
  // A second call ends here, so the listener below isn't added twice either.
  if (document.getElementById(ID)) return;
  const style = document.createElement('style');
  style.id = ID;
  style.textContent = STYLE;
  // Being first in the head lets the page's own later rules win at equal specificity.
  document.head.prepend(style);

  const ends = new WeakMap<Element, ReturnType<typeof setTimeout>>();
  const mark = ({ target }: Event) => {
    // A scroll of the whole page has the document as its target, which can't carry attributes.
    const element = target instanceof Element ? target : document.documentElement;
    clearTimeout(ends.get(element));
    element.toggleAttribute('data-scrolling', true);
    const end = () => element.removeAttribute('data-scrolling');
    ends.set(element, setTimeout(end, SHOWN_MS));
  };
  // Scroll events of elements don't bubble, so only the capture phase brings them here.
  document.addEventListener('scroll', mark, { capture: true, passive: true });
}
