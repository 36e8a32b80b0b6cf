/** What somebody could press or write into. */
const CONTROLS = 'button, a[href], input, textarea, select, [contenteditable="true"]';
/** The size in pixels below which nobody hits a control. */
const TINY = 4;
/** So little of something is seen that nobody finds it; and so much that nothing is seen behind it. */
const FAINT = 0.1;
const SOLID = 0.9;

type Pseudo = '::before' | '::after';

/** How much of an element shows, with all that it stands in. */
function opacityOf(element: Element): number {
  let opacity = 1;
  for (let outer: Element | null = element; outer; outer = outer.parentElement) {
    opacity *= Number(getComputedStyle(outer).opacity);
  }
  return opacity;
}

/** How much of its background a layer lets through, by its colour: a picture may have holes. */
function density(element: Element, pseudo?: Pseudo): number {
  const style = getComputedStyle(element, pseudo);
  if (style.visibility !== 'visible' || style.mixBlendMode !== 'normal') return 0;
  if (pseudo && (style.content === 'none' || style.position === 'static')) return 0;
  const { backgroundColor: color, backgroundImage: picture } = style;
  const alpha = /(?:^rgba.*,|\/) *([\d.]+)\)$/.exec(color)?.[1] ?? '1';
  const own = /\.jpe?g\b/i.test(picture) ? 1 : Number(alpha);
  return own * opacityOf(element) * (pseudo ? Number(style.opacity) : 1);
}

/** What lies over the control, if all layers were to be pressed but those of one kind. */
function layersOver(control: Element, x: number, y: number, left: Pseudo): Element[] {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`*, ::before, ::after { pointer-events: auto !important }
    ${left} { pointer-events: none !important }`);
  document.adoptedStyleSheets.push(sheet);
  const found = document.elementsFromPoint(x, y);
  document.adoptedStyleSheets.pop();
  return found.slice(0, Math.max(0, found.indexOf(control)));
}

/** Whether a layer lies over the control that lets presses through, and nothing to be seen. */
function isPaintedOver(control: Element, x: number, y: number): boolean {
  const isSolid = (layer: Element, pseudo: Pseudo) => {
    // What the control stands in lies below it; only what is drawn for it may lie above.
    const itself = layer.contains(control) ? 0 : density(layer);
    return Math.max(itself, density(layer, pseudo)) > SOLID;
  };
  return (
    layersOver(control, x, y, '::after').some((layer) => isSolid(layer, '::before')) ||
    layersOver(control, x, y, '::before').some((layer) => isSolid(layer, '::after'))
  );
}

/**
 * Whether nobody could do anything on the page, as all that can be pressed is gone, out of reach or
 * out of sight. Unknown while there is nothing to press yet.
 */
export function isLockedOut(): boolean | undefined {
  const controls = document.querySelectorAll(CONTROLS);
  for (const control of controls) {
    const { left, top, width, height } = control.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    if (Math.min(width, height) < TINY) continue;
    if (!control.contains(document.elementFromPoint(x, y))) continue;
    return opacityOf(control) < FAINT || isPaintedOver(control, x, y);
  }
  return controls.length > 0 ? true : undefined;
}
