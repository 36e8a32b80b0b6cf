import process from 'node:process';
import { launch, type Viewport } from 'puppeteer-core';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

/** As long as other tests wait: a busy machine may take its time. */
const PATIENCE_MS = 60_000;

/** The installed browser without a screen, and an empty page of it. */
export async function openBrowser(viewport: Viewport) {
  const browser = await launch({
    executablePath: findBrowser(),
    pipe: true,
    timeout: PATIENCE_MS,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await page.setViewport(viewport);
  return { browser, page };
}
