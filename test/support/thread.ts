import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { build } from 'esbuild';
import type { Page } from 'puppeteer-core';
import { temporaryFolder } from './host-core.ts';
import { openBrowser } from './test-browser.ts';

const PAGE = `<!doctype html>
<html lang="en" data-theme="light">
  <link rel="stylesheet" href="page-thread.css" />
  <body></body>
  <script src="page-thread.js"></script>
</html>
`;

/** The conversation in a real browser; in the page, `thread` shows sessions and tells events. */
export interface ThreadBrowser {
  page: Page;
  /** Begins anew, with nothing on screen. */
  reload(): Promise<void>;
  close(): Promise<void>;
}

/** With `isMeasured`, the page is built as it is for users. */
export async function openThread({ isMeasured = false } = {}): Promise<ThreadBrowser> {
  const folder = temporaryFolder();
  await build({
    absWorkingDir: process.cwd(),
    entryPoints: ['test/support/page-thread.ts'],
    outdir: folder.path,
    bundle: true,
    format: 'iife',
    jsx: 'automatic',
    minify: isMeasured,
    loader: { '.svg': 'text', '.woff2': 'file' },
    define: { 'process.env.NODE_ENV': isMeasured ? '"production"' : '"development"' },
  });
  writeFileSync(join(folder.path, 'index.html'), PAGE);
  const { browser, page } = await openBrowser({ width: 1200, height: 800 });
  const reload = async () => {
    await page.goto(`file://${folder.path}/index.html`);
  };
  await reload();
  return {
    page,
    reload,
    async close() {
      await browser.close();
      folder.remove();
    },
  };
}
