import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ShellWindow, Size } from '#platform';

export interface CaptureOptions {
  window: ShellWindow;
  /** What the user can shrink the window to. */
  minimumSize: Size;
  /** While true, the window may have any size. */
  hold(held: boolean): void;
  folder: string;
  print(line: string): void;
}

const USUAL: Size = { width: 1200, height: 800 };
const SIZES: Size[] = [USUAL, { width: 1600, height: 1000 }, { width: 1040, height: 700 }];
/** Until the page has drawn itself in its new size, transitions included. */
const DRAWING_MS = 600;

/** Takes pictures of the window in the sizes that matter for its layout. */
export async function runCaptureProbe(options: CaptureOptions): Promise<void> {
  const { window, minimumSize, hold, folder, print } = options;
  const { page } = window;
  await mkdir(folder, { recursive: true });
  await page.debugger.attach();
  hold(true);
  try {
    window.setMinimumSize({ width: 1, height: 1 });
    for (const { width, height } of SIZES) {
      window.setBounds({ width, height });
      await wait(DRAWING_MS);
      const shot = (await page.debugger.send('Page.captureScreenshot')) as { data: string };
      const path = join(folder, `window-${width}x${height}.png`);
      await writeFile(path, Buffer.from(shot.data, 'base64'));
      print(`Picture of the window: ${path}`);
    }
  } finally {
    window.setMinimumSize(minimumSize);
    window.setBounds(USUAL);
    hold(false);
  }
}
