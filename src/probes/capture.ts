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
/** What the pictures after those show, by the calls that bring the page there. */
const SCENES = {
  conversation: ['ensureVisualFixtures', 'seedTranscript'],
  steps: ['seedRunRows'],
  subagent: ['seedDelegationRows'],
  review: ['seedReviewChanges'],
  sidebar: ['collapseWorkPanel', 'seedSidebarStatuses', 'seedNotifications'],
};
const SCHEMES = ['light', 'dark'];
/** Until the page has drawn itself in its new size, transitions included. */
const DRAWING_MS = 600;

/** Takes pictures of the window: as it is in the sizes that matter for its layout, and at work. */
export async function runCaptureProbe(options: CaptureOptions): Promise<void> {
  const { window, minimumSize, hold, folder, print } = options;
  const { page } = window;
  await mkdir(folder, { recursive: true });
  await page.debugger.attach();

  async function picture(name: string): Promise<void> {
    await wait(DRAWING_MS);
    const shot = (await page.debugger.send('Page.captureScreenshot')) as { data: string };
    const path = join(folder, `${name}.png`);
    await writeFile(path, Buffer.from(shot.data, 'base64'));
    print(`Picture of the window: ${path}`);
  }

  hold(true);
  try {
    window.setMinimumSize({ width: 1, height: 1 });
    for (const { width, height } of SIZES) {
      window.setBounds({ width, height });
      await picture(`window-${width}x${height}`);
    }
  } finally {
    window.setMinimumSize(minimumSize);
    window.setBounds(USUAL);
    hold(false);
  }

  await page.evaluate('globalThis.__WEXA_CAPTURE__ = true');
  for (const [scene, calls] of Object.entries(SCENES)) {
    for (const call of calls) await page.evaluate(`__WEXA_DESKTOP__.${call}()`);
    for (const scheme of SCHEMES) {
      await page.evaluate(`__WEXA_DESKTOP__.setThemeAttr('${scheme}')`);
      await picture(`${scene}-${scheme}`);
    }
  }
}
