import x11, { type XClient } from 'x11';

/** Those that scroll leave the keyboard where it is. */
const BUTTONS = [1, 2, 3];
const ANY_MODIFIER = 0x8000;
const [HELD, RUNNING] = [0, 1];
const REPLAY_POINTER = 2;
const TO_PARENT = 2;

/**
 * Gives windows the keyboard before they hear of a press: a list that opens with it would close when
 * the keyboard comes later. The pointer of the whole desktop waits for the answer to each press, so
 * this belongs into a thread that has nothing else to do.
 */
export function createPressFocus(client: XClient): (frame: number, window: number) => void {
  const windows = new Map<number, number>();
  client.on('event', ({ name, wid }) => {
    if (name === 'DestroyNotify') windows.delete(wid);
    if (name !== 'ButtonPress') return;
    const window = windows.get(wid);
    if (window !== undefined) client.SetInputFocus(window, TO_PARENT);
    client.AllowEvents(REPLAY_POINTER, 0);
  });
  return (frame, window) => {
    windows.set(frame, window);
    const { ButtonPress, StructureNotify } = x11.eventMask;
    client.ChangeWindowAttributes(frame, { eventMask: StructureNotify });
    for (const button of BUTTONS) {
      client.GrabButton(frame, 0, ButtonPress, HELD, RUNNING, 0, 0, button, ANY_MODIFIER);
    }
  };
}
