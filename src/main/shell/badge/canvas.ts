import type { Page } from '#platform';
import { formatTaskbarUnreadOverlayLabel } from './label.ts';
import { TASKBAR_UNREAD_OVERLAY_SIZE as SIZE } from './picture.ts';

const FONT = '"Segoe UI", sans-serif';
const START_SIZES = [50, 31, 24];
const MIN_SIZE = 15;
const PNG_ADDRESS = 'data:image/png;base64,';
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** Draws the badge in the system's own letters; its value is the picture's data address. */
function buildTaskbarUnreadOverlayCanvasScript(count: number): string | undefined {
  const label = formatTaskbarUnreadOverlayLabel(count);
  if (!label) return undefined;
  const isSingle = label.length === 1;
  return `(() => {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = ${SIZE};
    const context = canvas.getContext('2d');
    if (!context) return null;
    context.fillStyle = '#000';
    context.beginPath();
    context.arc(${SIZE / 2}, ${SIZE / 2}, ${SIZE / 2}, 0, 2 * Math.PI);
    context.fill();
    context.fillStyle = '#fff';
    context.textAlign = 'center';
    context.textBaseline = 'middle';
    const label = ${JSON.stringify(label)};
    let size = ${START_SIZES[label.length - 1]};
    const fits = () => {
      context.font = '600 ' + size + 'px ${FONT}';
      return context.measureText(label).width <= ${0.78 * SIZE};
    };
    while (!fits() && size > ${MIN_SIZE}) size -= 1;
    context.translate(${SIZE / 2}, ${SIZE / 2 - (isSingle ? 2 : 0)});
    context.scale(${isSingle ? '1.1, 1.03' : '1, 1'});
    context.fillText(label, 0, 0);
    return canvas.toDataURL('image/png');
  })()`;
}

/** Lets the page draw the badge; nothing when it can't. */
export async function renderTaskbarUnreadOverlayPng(
  page: Page,
  count: number,
): Promise<Buffer | undefined> {
  const script = buildTaskbarUnreadOverlayCanvasScript(count);
  if (!script || page.isDestroyed) return undefined;
  const address = await page.evaluate(script);
  if (typeof address !== 'string' || !address.startsWith(PNG_ADDRESS)) return undefined;
  const bytes = Buffer.from(address.slice(PNG_ADDRESS.length), 'base64');
  return bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE) ? bytes : undefined;
}
