// How soon a letter stands in the search of a market with 500 plugins, and what it finds below it.
// The worst of the latter wait for the market: no list that was there before holds their answer.
import { join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { launch } from 'puppeteer-core';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

// The script finds the project by its own place, which a bundle has not.
const script = pathToFileURL(join(process.cwd(), 'scripts/gallery.mjs')).href;
const { serveGallery }: typeof import('../../scripts/gallery.mjs') = await import(script);
const gallery = await serveGallery({ source: 'test/bench/page-market.ts', fast: true });
const browser = await launch({
  executablePath: findBrowser(),
  pipe: true,
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});
try {
  const page = await browser.newPage();
  page.on('pageerror', (error) => console.error(error));
  await page.setViewport({ width: 1440, height: 900 });
  await page.goto(gallery.address);
  const { typing, standing } = (await page.evaluate('typeWords()')) as Record<string, number[]>;
  for (const [what, times = []] of Object.entries({ 'is typed': typing, 'is found': standing })) {
    const sorted = times.toSorted((left, right) => left - right);
    const at = (share: number) =>
      `${sorted[Math.floor((sorted.length - 1) * share)]?.toFixed(1)} ms`;
    console.log(
      `a letter ${what} among 500 plugins: ${at(0.5)}, 95 % within ${at(0.95)}, worst ${at(1)}`,
    );
  }
} finally {
  await browser.close();
  await gallery.close();
}
