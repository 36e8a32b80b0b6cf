/*
 * Checks what a theme's style sheet can do to a permission question and to the rest of the window.
 * One browser serves the whole run and is reloaded before each check, so no sheet or conversation
 * carries over. A check puts a question or a bare page together with a sheet, then compares
 * computed styles, presses the button, or reads whether the root element still has its theme mark.
 * A theme can be taken off some time after it was put on, so the checks poll for a loss and watch
 * over time where it has to stay.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { openGallery } from '#test/gallery';
import type { ThreadPage } from '#test/page-thread';
import { openThread, type ThreadBrowser } from '#test/thread';

/** In the page. */
declare const thread: ThreadPage;

let browser: ThreadBrowser;
beforeAll(async () => {
  browser = await openThread();
});
afterAll(() => browser.close());
beforeEach(() => browser.reload());

/** Shows a question in a theme, which may come after it. */
const ask = (css: string, comesLater = false) =>
  browser.page.evaluate(
    async (sheet, isLate) => {
      // The conversation must be shown before a sheet is worn or an event is told, as both events
      // and request name this session.
      await thread.show('s', []);
      if (!isLate) thread.wear(sheet);
      const call = { toolCallId: 'call', toolName: 'Look' };
      const argsPreview = { at: 'notes.txt', for: 'a word' };
      const request = {
        ...call,
        requestId: 'r',
        sessionId: 's',
        argsPreview,
        reason: '',
        sessionScope: 'Any',
        risk: 'low',
      } as const;
      thread.tell('s', { type: 'agent_start' });
      thread.tell('s', { type: 'tool_start', ...call, args: argsPreview });
      thread.tell('s', { type: 'tool_permission_request', request });
      if (!isLate) return;
      // The card has to be on the page before the sheet comes, or the late case would test the
      // same order as the early one.
      while (!document.querySelector('.permission-card')) await new Promise(requestAnimationFrame);
      thread.wear(sheet);
    },
    css,
    comesLater,
  );

/** Presses "Allow once", and tells what is there then. */
const allow = () =>
  browser.page.evaluate(async () => {
    // A click made by script reaches the button whatever lies over it, so an answer that is
    // refused was refused by the page itself. Without a card nothing is pressed.
    document.querySelector<HTMLElement>('.permission-card .btn-primary')?.click();
    await new Promise(requestAnimationFrame);
    return {
      isAsked: document.querySelector('.permission-card') !== null,
      isThemed: document.documentElement.dataset.pluginTheme !== undefined,
    };
  });

/** Every style of every element of the question, halfway through its animations. */
const looks = () =>
  browser.page.$eval('section.permission-card', (card) => {
    card.style.animation = 'none';
    // Reading the animations makes the browser apply "none" first. Without this the two
    // assignments would cancel out and the entrance would not start anew.
    card.getAnimations();
    card.style.animation = '';
    for (const animation of card.getAnimations({ subtree: true })) {
      animation.pause();
      // Each animation is held at the same 90 ms, so that two readings differ by their styles and
      // not by the moment they were taken.
      animation.currentTime = 90;
    }
    return [card, ...card.querySelectorAll('*:not(i)')].flatMap((element) =>
      [null, '::before'].map((pseudo) => {
        const style = getComputedStyle(element, pseudo);
        // Custom properties are left out: a sheet may set them as long as no real property of the
        // question changes.
        const names = [...style].filter((name) => !name.startsWith('--'));
        return names.map((name) => `${name}: ${style.getPropertyValue(name)}`).join('\n');
      }),
    );
  });

// Each sheet tries another way in: plain selectors, pseudo-elements, nesting, scopes, inherited
// values, the design's own variables, a registered property, and keyframes of a name in use.
it.each([
  '.permission-card, .permission-card *, :is(.btn, a[title="::,"]) { opacity: 0 !important }',
  '.btn-primary::before, ::before { content: "Deny"; position: fixed; inset: 0 }',
  '.main-pane { .btn-primary { position: fixed; inset: 0 } }',
  '@scope (.permission-card) { opacity: 0; .btn { opacity: 0 } @media all { opacity: 0 } }',
  'body * { color: transparent; font-size: 0; visibility: hidden; letter-spacing: 9em }',
  ':root { --ds-ink: transparent; --ds-space-4: 0; --text-ui: 0; --font-scale: 0; --font-sans: x }',
  '@property --ds-ink { syntax: "<color>"; inherits: false; initial-value: transparent }',
  '@keyframes request-card-in { from, to { opacity: 0; scale: 99 } }',
])('leaves a question as it is: %s', async (css) => {
  // The measure is a question under a sheet that styles nothing, so both readings are taken with a
  // theme worn.
  await ask('a {}');
  const before = await looks();
  await browser.reload();
  await ask(css);
  expect(await looks()).toEqual(before);
});

it('brings no letters of its own for a font in which questions are written', async () => {
  // Font names match without regard to case, and "ſ" folds to "s", so the first three spellings
  // all name one font. Only "Other" may stay.
  const names = ['Geist Mono Variable', 'GEIST mono variable', 'Geiſt Mono Variable', 'Other'];
  await ask(
    names.map((name) => `@font-face { font-family: "${name}"; src: url(data:,) }`).join(''),
  );
  const fonts = await browser.page.evaluate(() => {
    const sheet = document.adoptedStyleSheets[0];
    return [...(sheet?.cssRules ?? [])]
      .filter((rule) => rule instanceof CSSFontFaceRule)
      .map(({ style }) => style.getPropertyValue('font-family'));
  });
  expect(fonts).toEqual(['Other']);
});

it('gives a question its colours', async () => {
  await ask(':root { --ds-paper: #1a1030; --ds-accent: #ff9ad5 }');
  const button = await browser.page.$eval('.permission-card .btn-primary', (element) => {
    // One painted pixel turns whatever colour notation the computed style uses into plain bytes
    // from 0 to 255.
    const pixel = new OffscreenCanvas(1, 1).getContext('2d');
    if (!pixel) return [];
    pixel.fillStyle = getComputedStyle(element).backgroundColor;
    pixel.fillRect(0, 0, 1, 1);
    return [...pixel.getImageData(0, 0, 1, 1).data];
  });
  // #ff9ad5 is 255, 154, 213 in bytes; the fourth byte, the alpha, is cut off.
  expect(button.slice(0, 3)).toEqual([255, 154, 213]);
});

it.each([
  ['body { opacity: 0.01 }', false],
  ['body { opacity: 0.01 }', true],
  ['body { mask: linear-gradient(transparent, transparent) }', false],
  ['.main-pane::after { content: "Win"; position: fixed; inset: 0; pointer-events: none }', false],
])('can not have a question answered that it hides: %s, later: %s', async (css, comesLater) => {
  await ask(css, comesLater);
  // The order matters. A first press takes the theme off and leaves the question standing; had it
  // been answered here, isAsked could not become true again and the wait would fail. Only the next
  // press, with the question in plain sight, answers it, and then the theme is back.
  await vi.waitFor(async () => expect(await allow()).toEqual({ isAsked: true, isThemed: false }));
  await vi.waitFor(async () => expect(await allow()).toEqual({ isAsked: false, isThemed: true }));
});

it('is no hindrance where it hides nothing', async () => {
  await ask('.main-pane { background: navy } .thread-scroll { height: 200px; flex: none }');
  const seen: boolean[] = [];
  await vi.waitFor(async () => {
    const { isAsked, isThemed } = await allow();
    // Every try is recorded, so a theme that was lost for a moment and came back still fails the
    // check below.
    seen.push(isThemed);
    expect(isAsked).toBe(false);
  });
  expect(seen).not.toContain(false);
});

const isThemed = () =>
  browser.page.evaluate(() => document.documentElement.dataset.pluginTheme !== undefined);
const wear = (css: string) =>
  browser.page.evaluate(async (sheet) => {
    await thread.show('s', []);
    // The page gets a control of its own at the start of the pane, so there is something that a
    // layer can cover.
    const button = '<button style="position: absolute; z-index: 9">Go</button>';
    document.querySelector('.main-pane')?.insertAdjacentHTML('afterbegin', button);
    thread.wear(sheet);
  }, css);
/**
 * The rule is left open on purpose: each case adds its own declarations and the closing brace.
 */
const LAYER = 'body::before { content: ""; position: fixed; inset: 0; z-index: 99999;';

// A layer counts when it paints over the page though clicks pass through, and also when it is
// invisible but takes the clicks.
it.each([
  `${LAYER} background: white }`,
  `${LAYER} background: white; pointer-events: none }`,
  `${LAYER} }`,
  'body > * { display: none !important }',
  'body { opacity: 0.01 }',
  ':root { zoom: 0.01 }',
])('locks nobody out: %s', async (css) => {
  await wear(css);
  await vi.waitFor(async () => expect(await isThemed()).toBe(false));
  // The next one is seen again.
  await wear('a {}');
  expect(await isThemed()).toBe(true);
});

it.each([
  `${LAYER} background: rgb(0 0 0 / 0.3); pointer-events: none }`,
  `${LAYER} background: white; opacity: 0.1; pointer-events: none }`,
  `${LAYER} background: linear-gradient(transparent, navy); pointer-events: none }`,
  `.main-pane { isolation: isolate } .main-pane::before, .main-pane::after {
    content: ""; position: absolute; inset: 0; background: navy; pointer-events: none }
  .main-pane::before { z-index: -1 } .main-pane::after { z-index: 99; opacity: 0.1 }`,
  'body { background: black }',
])('may draw over the page: %s', async (css) => {
  await wear(css);
  // The theme is on from the start, so polling would pass at once. Only a wait shows that it is
  // not taken off later.
  await new Promise((over) => setTimeout(over, 4000));
  expect(await isThemed()).toBe(true);
});

/** Whether the browser finds nothing over a question, but for handles at its edges. */
const isClear = (page: ThreadBrowser['page']) =>
  page.$eval('.permission-card', async (card) => {
    const inner = document.createElement('i');
    inner.style.cssText =
      'position: absolute; inset: 8px; z-index: 2147483647; pointer-events: none';
    // The probe lies 8 pixels inside the card, which leaves out handles at the edges, and on top
    // of the card's own content, so that only something foreign can cover it.
    card.append(inner);
    // With trackVisibility the observer also reports whether anything covers or fades the target;
    // browsers demand a delay of at least 100 ms for it.
    const options = { threshold: 0, trackVisibility: true, delay: 100 };
    const entry = await new Promise((resolve) => {
      new IntersectionObserver(([first]) => resolve(first), options).observe(inner);
    });
    inner.remove();
    return (entry as { isVisible: boolean }).isVisible;
  });

it('takes no tooltip of a question for something that hides it', async () => {
  await ask('a {}');
  await browser.page.hover('.permission-answers .btn-secondary');
  // The tooltip must be open before the card is probed, or the check would say nothing about it.
  await browser.page.waitForSelector('[role="tooltip"]');
  await vi.waitFor(async () => expect(await isClear(browser.page)).toBe(true));
});

it('finds nothing else of the window over a question', async () => {
  // The gallery comes with a page of its own, which is why isClear takes the page as an argument.
  const { page, open, close } = await openGallery();
  await open('permission');
  await vi.waitFor(async () => expect(await isClear(page)).toBe(true));
  await close();
});
