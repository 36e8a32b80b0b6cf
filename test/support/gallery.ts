import process from 'node:process';
import { launch, type Page } from 'puppeteer-core';
import { serveGallery } from '../../scripts/gallery.mjs';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

/** The gallery of controls in a real browser. */
export interface GalleryBrowser {
  page: Page;
  /** Opens a view anew, as it is at first. */
  open(view: string, settings?: Record<string, string>): Promise<void>;
  close(): Promise<void>;
}

export async function openGallery(): Promise<GalleryBrowser> {
  const gallery = await serveGallery();
  const browser = await launch({
    executablePath: findBrowser(),
    pipe: true,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const page = await browser.newPage();
  await page.setViewport({ width: 1200, height: 800 });
  return {
    page,
    async open(view, settings = {}) {
      await page.mouse.move(0, 0);
      await page.goto(`${gallery.address}?${new URLSearchParams({ view, ...settings })}`);
      await page.waitForSelector('[data-gallery-ready]');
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
