/*
 * Watches the middle pixel of the first X11 screen, so that a test can wait until a colour appears
 * or disappears. Both waits poll the same reading and have no deadline of their own; the caller
 * has to limit them.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import x11, { type XDisplay } from 'x11';

/** The screen as a camera before it would see it. */
export async function connectScreen() {
  const { client, screen } = await new Promise<XDisplay>((resolve, reject) => {
    const connecting = x11.createClient((error, value) => (error ? reject(error) : resolve(value)));
    connecting.on('error', reject);
  });
  const root = screen[0];
  if (!root) throw new Error('no screen');
  const color = () =>
    new Promise<number>((resolve) => {
      const x = root.pixel_width >> 1;
      const y = root.pixel_height >> 1;
      // Reads a single pixel and drops the top byte, so 0xff102030 becomes 0x102030. A failed read
      // gives -1, which equals no colour.
      client.GetImage(2, root.root, x, y, 1, 1, 0xffffffff, (error, image) =>
        resolve(error ? -1 : image.data.readUInt32LE(0) & 0xffffff),
      );
    });
  const until = async (wanted: (seen: number) => boolean) => {
    while (!wanted(await color())) await sleep(2);
  };
  return {
    /** Of the pixel in the middle. */
    color,
    shows: (wanted: number) => until((seen) => seen === wanted),
    isClear: (unwanted: number) => until((seen) => seen !== unwanted),
    close: () => client.terminate(),
  };
}
