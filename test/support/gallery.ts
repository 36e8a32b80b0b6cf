import { join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import type { Page } from 'puppeteer-core';
import { openBrowser } from './test-browser.ts';

// The script finds the project by its own place, so benchmarks can't have it in their bundle.
const script = pathToFileURL(join(process.cwd(), 'scripts/gallery.mjs')).href;
const { serveGallery }: typeof import('../../scripts/gallery.mjs') = await import(script);

/** The gallery of controls in a real browser. */
export interface GalleryBrowser {
  page: Page;
  address: string;
  /** Opens a view anew, as it is at first. */
  open(view: string, settings?: Record<string, string>): Promise<void>;
  close(): Promise<void>;
}

/** With a `source`, shows the page that this script draws. Benchmarks want the build for users: `fast`. */
export async function openGallery(
  options: { source?: string; fast?: boolean; viewport?: { width: number; height: number } } = {},
): Promise<GalleryBrowser> {
  const { viewport = { width: 1200, height: 800 }, ...served } = options;
  const gallery = await serveGallery(served);
  const { browser, page } = await openBrowser(viewport);
  return {
    page,
    address: gallery.address,
    async open(view, settings = {}) {
      await page.mouse.move(0, 0);
      await page.goto(`${gallery.address}?${new URLSearchParams({ view, ...settings })}`);
      await page.waitForSelector('[data-gallery-ready]');
      // On a busy machine, the splash of the start lies over the window for a moment, and letters
      // come late, which moves what was to be pressed.
      await page.waitForSelector('.startup-splash', { hidden: true });
      await page.evaluate('document.fonts.ready.then(() => 0)');
    },
    async close() {
      await browser.close();
      await gallery.close();
    },
  };
}

/**
 * Script of a page whose main process answers the requests of one area by the functions in `answers`,
 * a variable of the script. `window.calls` has their names, in order.
 */
export const answerRequests = (area: string): string => `
  window.wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    async invoke(channel, request) {
      const [, name] = channel.split('${area}/');
      if (!name) return { ok: false, error: { code: 'UNSUPPORTED', message: channel } };
      window.calls.push(name);
      try {
        return { ok: true, data: await answers[name](request) };
      } catch ({ message }) {
        return { ok: false, error: { code: 'INTERNAL', message } };
      }
    },
  };`;
