/*
 * Lets the panel code run against a real headless browser, with a played `Windows` and
 * `PageRequests` between them. Loading a window opens a browser page with the bundled panel
 * script; what that script invokes comes back through the exposed `ask` to the handler that was
 * registered for the channel. Windows and browser pages are matched by the `pages` map, which is
 * filled once a page has loaded.
 */
import { build } from 'esbuild';
import puppeteer, { type Browser, type Page as BrowserPage } from 'puppeteer-core';
import type { Page, PageRequests, ShellWindow, Windows } from '#platform';
import { findBrowser } from '../../src/platform/chromium/find-browser.mjs';

const SCRIPT = 'src/platform/chromium/system/panels/pages/panel.ts';

type Handler = Parameters<PageRequests['handle']>[1];

/**
 * The little of windows and requests that panels use, over pages whose keyboard and pointer a test
 * can hold in its own hands.
 */
export async function openPanelBrowser() {
  // Chromium refuses to start as root unless its sandbox is off.
  const browser: Browser = await puppeteer.launch({
    executablePath: findBrowser() ?? '',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    pipe: true,
  });
  // Bundled once, in memory, and used for each panel. The entry is relative, so the tests have to
  // run from the root of the repository.
  const bundle = await build({ entryPoints: [SCRIPT], bundle: true, format: 'iife', write: false });
  const script = bundle.outputFiles[0]?.text;
  const handlers = new Map<string, Handler>();
  let appeared: (page: BrowserPage) => void = () => {};

  const load = async (window: ShellWindow) => {
    const page = await browser.newPage();
    await page.setViewport(window.bounds);
    page.on('close', () => closed.get(window)?.());
    await page.exposeFunction('ask', async (channel: string, args: unknown[]) => {
      // The microtask runs after the handler below has done its synchronous part, so the test gets
      // the page only when that work is done.
      if (channel === 'tessary-panel/fit') queueMicrotask(() => appeared(page));
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`no handler for ${channel}`);
      return handler({ page: window.page, frame: undefined }, ...args);
    });
    const host = '{ invoke: (channel, args) => globalThis.ask(channel, args) }';
    // The script becomes the body of a function, which gives it `bridgeHost` as a parameter. It
    // has to be registered before `goto`, as it applies only to documents that are created
    // afterwards.
    await page.evaluateOnNewDocument(`((bridgeHost) => {${script}\n})(${host})`);
    await page.goto('data:text/html,<!doctype html><meta charset="utf-8">');
    pages.set(window, page);
  };
  const closed = new Map<ShellWindow, () => void>();
  const pages = new Map<ShellWindow, BrowserPage>();

  const windows = {
    create({ size }: Parameters<Windows['create']>[0]): ShellWindow {
      const window = {
        page: {} as Page,
        bounds: { x: 0, y: 0, ...size },
        // A side that is not given keeps the size at creation. The page may close in the meantime,
        // so a failed resize is ignored.
        setBounds({ width = size.width, height = size.height }) {
          pages
            .get(window)
            ?.setViewport({ width, height })
            .catch(() => {});
        },
        show() {},
        focus() {},
        destroy() {
          const page = pages.get(window);
          if (!page?.isClosed()) page?.close();
        },
        onClosed(listener: () => void) {
          closed.set(window, listener);
          return () => {};
        },
        onBlur: () => () => {},
      } as unknown as ShellWindow;
      window.page.load = () => load(window);
      return window;
    },
  } as Windows;
  const requests = {
    handle(channel: string, handler: Handler) {
      handlers.set(channel, handler);
      return () => {};
    },
  } as PageRequests;

  return {
    windows,
    requests,
    /** The page of the panel that opens next, once its user would see it. */
    next: () =>
      new Promise<BrowserPage>((resolve) => {
        // There is one waiter at a time, so `next` has to be called before the panel opens, and a
        // second call takes the place of the first.
        appeared = resolve;
      }),
    close: () => browser.close(),
  };
}
