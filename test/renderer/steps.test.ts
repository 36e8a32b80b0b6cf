/*
 * Checks in a browser page when a permission card accepts a press and when a step row is open. The
 * first test loads a gallery scene under a clock that the test sets by hand. The others bundle a
 * small React program once, load it into an empty document for each test, and re-render it under
 * new rules through the global show. All of them share one page, so whatever a test puts into
 * future documents has to be taken out again.
 */
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

it('takes no answer to a request that has only just come into view', async () => {
  const { page } = gallery;
  // The false clock has to be in place before the page's own scripts run. It stands at 0 until
  // pressAt moves it.
  const clock = await page.evaluateOnNewDocument(
    'globalThis.time = 0; performance.now = () => globalThis.time;',
  );
  await gallery.open('permission');
  await page.waitForSelector('.permission-card');
  // Taking the script out restores the clock for documents opened later; the one already loaded
  // keeps the false clock, which pressAt needs.
  await page.removeScriptToEvaluateOnNewDocument(clock.identifier);
  /** The gallery has nobody to send an answer to, and says so. */
  const pressAt = async (time: number) => {
    await page.evaluate(`globalThis.time = ${time}`);
    await page.locator('.permission-card .btn-primary').click();
  };
  // The card came into view at time 0. A press at 400 has no effect and one at 600 brings the
  // toast, so the limit lies between the two.
  await pressAt(400);
  // Timers still run on real time, so an answer that was wrongly accepted has 200 ms to show its
  // toast before the check.
  await page.evaluate('new Promise((later) => setTimeout(later, 200))');
  expect(await page.$('.toast')).toBeNull();
  await pressAt(600);
  await page.waitForSelector('.toast');
});

/** A row within a row. Each has a rule of its own that says whether it is open. */
const ROWS = `
  import { flushSync } from 'react-dom';
  import { createRoot } from 'react-dom/client';
  import { DisclosureStateProvider, disclosureKey, useDisclosure } from './index.ts';
  import { StepRow } from './step-row.tsx';

  function Row({ name, rule, search, children }) {
    const disclosure = useDisclosure(rule, search, disclosureKey('row', name));
    return (
      <StepRow data-name={name} icon="" name={name} disclosure={disclosure} collapseLabel="Close">
        {children}
      </StepRow>
    );
  }
  const root = createRoot(document.getElementById('rows'));
  globalThis.show = ({ outer, inner, search }) =>
    flushSync(() =>
      root.render(
        <DisclosureStateProvider>
          <Row name="outer" rule={outer}>
            <Row name="inner" rule={inner} search={search}>
              <input />
            </Row>
          </Row>
        </DisclosureStateProvider>,
      ),
    );
`;

describe('a step', () => {
  let code = '';
  beforeAll(async () => {
    // The program comes from memory, and resolveDir makes its relative imports resolve as if it
    // lay among the tools. With write off nothing reaches the disk; outdir merely gives the
    // results their paths.
    const { outputFiles } = await build({
      stdin: {
        contents: ROWS,
        loader: 'tsx',
        resolveDir: fileURLToPath(new URL('../../src/renderer/transcript/tools', import.meta.url)),
      },
      outdir: 'rows',
      write: false,
      bundle: true,
      format: 'iife',
      jsx: 'automatic',
      loader: { '.svg': 'text', '.woff2': 'empty' },
      define: { 'process.env.NODE_ENV': '"development"' },
    });
    code = outputFiles.find(({ path }) => path.endsWith('.js'))?.text ?? '';
  });
  // A fresh document drops the open and closed states of the test before. The element has to exist
  // before the script is added, since the script looks up its root as soon as it runs.
  const open = async () => {
    await gallery.page.goto('about:blank');
    await gallery.page.setContent('<div id="rows"></div>');
    await gallery.page.addScriptTag({ content: code });
  };

  /** Which rows are open after the rules have changed. */
  const show = (rules: { outer: boolean; inner: boolean; search?: string }) =>
    gallery.page.evaluate(`
      show(${JSON.stringify(rules)});
      [...document.querySelectorAll('[aria-expanded="true"]')].map((row) => row.textContent);
    `);
  // The inner row lies within the outer one, so the child combinators are what keep a press to the
  // head of the named row.
  const press = (row: string) => gallery.page.click(`[data-name=${row}] > .tool-row-head > button`);

  it('follows its rule until the user takes a hand', async () => {
    await open();
    expect(await show({ outer: true, inner: true })).toEqual(['outer', 'inner']);
    expect(await show({ outer: true, inner: false })).toEqual(['outer']);
    // The rule of the inner row says closed at this point, so the press opens it against its rule.
    await press('inner');
    // A step that the user has opened keeps the steps around it open, too.
    expect(await show({ outer: false, inner: false })).toEqual(['outer', 'inner']);
  });

  it('does not close while somebody writes in it', async () => {
    await open();
    await show({ outer: true, inner: true });
    // Nobody has pressed a row here. The focus in the field is all that holds both rows open once
    // both rules say closed.
    await gallery.page.focus('input');
    expect(await show({ outer: false, inner: false })).toEqual(['outer', 'inner']);
  });

  it('opens once for each search that leads to it', async () => {
    await open();
    await show({ outer: true, inner: false });
    const first = { outer: true, inner: false, search: '1' };
    expect(await show(first)).toEqual(['outer', 'inner']);
    // The press closes the row that search 1 had opened. Rendering search 1 again leaves it
    // closed, while search 2 opens it once more.
    await press('inner');
    expect(await show(first)).toEqual(['outer']);
    expect(await show({ ...first, search: '2' })).toEqual(['outer', 'inner']);
  });
});
