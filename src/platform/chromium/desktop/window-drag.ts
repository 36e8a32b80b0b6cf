import type { Event } from '../../contract/events.ts';
import type { Point, Rectangle, Size } from '../../contract/geometry.ts';
import type { WindowModel } from '../../support/window-model.ts';
import type { Grip, WindowMessage } from '../page/scripts/messages.ts';

/** A window after the pointer that holds it has moved by a way. */
function pulled(from: Rectangle, grip: Grip, way: Point, minimum: Size): Rectangle {
  if (grip.x === 0 && grip.y === 0) return { ...from, x: from.x + way.x, y: from.y + way.y };
  const width = Math.max(minimum.width, from.width + grip.x * way.x);
  const height = Math.max(minimum.height, from.height + grip.y * way.y);
  return {
    x: grip.x < 0 ? from.x + from.width - width : from.x,
    y: grip.y < 0 ? from.y + from.height - height : from.y,
    width,
    height,
  };
}

/** Lets the page of a window without a frame move and resize it. */
export function dragByPage(window: WindowModel, onMessage: Event<WindowMessage>): void {
  let held: { grip: Grip; at: Point; from: Rectangle } | undefined;
  onMessage((message) => {
    const [kind] = message;
    if (kind === 'zoom') {
      if (window.isMaximized) window.restore();
      else window.maximize();
    } else if (kind === 'grip') {
      held = { grip: message[1], at: { x: message[2], y: message[3] }, from: window.bounds };
    } else if (kind === 'pull' && held) {
      const way = { x: message[1] - held.at.x, y: message[2] - held.at.y };
      if (window.isFullScreen || (way.x === 0 && way.y === 0)) return;
      if (window.isMaximized) {
        // A dragged window comes off the edge of the screen with the pointer at the same part of
        // its width.
        const { x, width } = held.from;
        const size = window.normalBounds;
        const part = (held.at.x - x) / width;
        held.from = { ...size, x: Math.round(held.at.x - part * size.width), y: held.from.y };
        window.restore();
      }
      window.setBounds(pulled(held.from, held.grip, way, window.minimumSize));
    }
  });
}
