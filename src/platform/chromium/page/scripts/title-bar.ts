/*
 * Turns presses of the main button into messages that let the window be moved, resized or zoomed.
 * A press in a drag region or on an edge goes through the same capture, which posts one `grip` and
 * then a `pull` for pointer moves until the capture is lost. The grip tells the two apart: zeros
 * for a move, otherwise the side on each axis.
 */
import type { PageElement, PagePointerEvent, PageWindow } from './dom.ts';
import type { Grip, PageMessage } from './messages.ts';

/**
 * The frame of a window that has none: it moves by what the page's style declares a drag region,
 * and its edges pull, unless the returned function is told that it fills its screen. Runs in pages
 * as source text.
 */
export function keepTitleBar(
  window: PageWindow,
  hasEdges: boolean,
  post: (message: PageMessage) => void,
): (isStretched: boolean) => void {
  // Capture keeps the moves coming to `element` after the pointer has left it; its loss, however
  // it comes about, takes the listener away, so that holds do not pile up.
  const hold = (element: PageElement, grip: Grip, event: PagePointerEvent) => {
    element.setPointerCapture(event.pointerId);
    post(['grip', grip, event.screenX, event.screenY]);
    const pull = (move: PagePointerEvent) => {
      if (move.buttons & 1) post(['pull', move.screenX, move.screenY]);
    };
    element.addEventListener('pointermove', pull);
    element.addEventListener(
      'lostpointercapture',
      () => element.removeEventListener('pointermove', pull),
      { once: true },
    );
  };

  // The nearest element that declares a region decides, so a `no-drag` button within a `drag` bar
  // stays a button. What is returned is the pressed element, not the one that declares.
  const isHandle = (event: PagePointerEvent): PageElement | undefined => {
    if (event.defaultPrevented || event.button !== 0) return undefined;
    const [target, ...above] = event.composedPath();
    for (const element of [target, ...above]) {
      // The path also holds the document and the window, which have no style to compute.
      if (!element?.localName) continue;
      const region = window.getComputedStyle(element).getPropertyValue('-webkit-app-region');
      if (region === 'drag') return target;
      if (region === 'no-drag') return undefined;
    }
    return undefined;
  };
  window.addEventListener('pointerdown', (event) => {
    const handle = isHandle(event);
    if (handle) hold(handle, { x: 0, y: 0 }, event);
  });
  window.addEventListener('dblclick', (event) => {
    if (isHandle(event)) post(['zoom']);
  });

  if (!hasEdges) return () => {};
  const host = window.document.createElement('div');
  const sides = [-1, 0, 1] as const;
  const place = (side: number, [start, end]: [string, string], extent: string) => {
    if (side < 0) return `${start}:0;${extent}:5px;`;
    return side > 0 ? `${end}:0;${extent}:5px;` : `${start}:5px;${end}:5px;`;
  };
  // Row by row from the top left: x = 1, y = -1 gives index 2, `nesw`, for the top right corner.
  const cursors = ['nwse', 'ns', 'nesw', 'ew', '', 'ew', 'nesw', 'ns', 'nwse'];
  const addEdges = () => {
    // Without a size of its own: for the browser, it would lie over the whole page.
    host.style.cssText = 'position:fixed;z-index:2147483647;';
    const shadow = host.attachShadow({ mode: 'closed' });
    for (const y of sides) {
      for (const x of sides) {
        if (x === 0 && y === 0) continue;
        const edge = window.document.createElement('div');
        edge.style.cssText =
          `position:fixed;pointer-events:auto;cursor:${cursors[(y + 1) * 3 + x + 1]}-resize;` +
          place(x, ['left', 'right'], 'width') +
          place(y, ['top', 'bottom'], 'height');
        edge.addEventListener('pointerdown', (event) => {
          // The press goes on to the window's listener, where `isHandle` passes over prevented
          // events; otherwise one press would grip twice.
          event.preventDefault();
          if (event.button === 0) hold(edge, { x, y }, event);
        });
        shadow.append(edge);
      }
    }
    window.document.documentElement?.append(host);
  };
  window.document.addEventListener('DOMContentLoaded', addEdges, { once: true });
  return (isStretched) => {
    host.hidden = isStretched;
  };
}
