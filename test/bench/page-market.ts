// The part of the benchmark of the market that runs in the page; see market.ts.
import '#renderer/theme';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { IPC } from '#shared/ipc';
import { PluginsPage } from '../../src/renderer/plugins/index.ts';

/**
 * The words are in lower case, as the search below lowers only the names. They narrow the list
 * differently: "plugin 49" finds plugin 49 and 490 to 499, eleven in all.
 */
const WORDS = ['tide', 'dock', 'plugin 49', 'bell plugin 2'];

/**
 * A timer can pass between two frames, so waiting with it notices a finished list sooner than
 * waiting for a frame.
 */
const moment = () => new Promise((passed) => setTimeout(passed));
const frame = () => new Promise((drawn) => requestAnimationFrame(drawn));

const plugins = Array.from({ length: 500 }, (_, index) => ({
  id: `harbour.plugin-${index}`,
  name: `${['Tide', 'Dock', 'Bell'][index % 3]} plugin ${index}`,
  author: `Author ${index % 40}`,
  description: 'Runs commands in a throwaway copy of the work and shows what is other than before.',
  latestVersion: '1.0.0',
  updatedAt: '2026-03-24T09:00:00Z',
  downloads: index,
  categories: [['Agent', 'Maps', 'Notes'][index % 3]],
  permissionSummary: ['fs.write', 'net.fetch', 'fs.read', 'notify'],
  installable: true,
  verified: index % 2 === 0,
}));

const isFound = (query: string) => (name: string) => name.toLowerCase().includes(query);

/** How long each letter takes: until it stands in its field, and until the list has followed. */
async function typeWords() {
  // Only the search channel is answered; any other gets a refusal. The bridge has to be in place
  // before the page is rendered, as its components may call it at once.
  const invoke = async (channel: string, request: { query: string }) =>
    channel === IPC.invoke.marketSearch
      ? { ok: true, data: { plugins: plugins.filter(({ name }) => isFound(request.query)(name)) } }
      : { ok: false, error: { code: 'UNSUPPORTED', message: 'not here' } };
  Object.assign(window, { wexaDesktop: { invoke, on: () => () => {}, platform: 'linux' } });
  const place = document.createElement('div');
  place.style.cssText = 'height: 100vh; overflow: auto';
  document.body.replaceChildren(place);
  const root = createRoot(place);
  root.render(createElement(PluginsPage));
  await frame();
  await frame();
  document.querySelector<HTMLElement>('[aria-controls="plugins-panel-market"]')?.click();
  while (!document.querySelector('.market-entry')) await frame();
  // The list itself is laid out before one can type.
  for (let times = 0; times < 30; times += 1) await frame();

  const field = document.querySelector('input');
  // React notes the last value through a property it puts on the field itself. Setting the value
  // with the prototype's setter goes around that note, so React sees the input event as a real
  // change.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  const typing: number[] = [];
  const standing: number[] = [];
  for (const word of WORDS) {
    // A word is typed and then deleted again: "dock" gives d, do, doc, dock, doc, do, d and at
    // last the empty field.
    const steps = [...word].map((_, index) => word.slice(0, index + 1));
    for (const text of [...steps, ...steps.toReversed().slice(1), '']) {
      const began = performance.now();
      setValue?.call(field, text);
      field?.dispatchEvent(new InputEvent('input', { bubbles: true }));
      // React renders what an input event changed in a microtask. After it, asking for the
      // rectangle forces the layout, so both are part of the time.
      await Promise.resolve();
      document.body.getBoundingClientRect();
      typing.push(performance.now() - began);
      const names = () => [...document.querySelectorAll('.market-entry-name')];
      // At most the first 24 hits are waited for, and the first name must be the right one. For
      // "plugin 49" that means eleven rows, beginning with plugin 49.
      const wanted = plugins.filter(({ name }) => isFound(text)(name)).slice(0, 24);
      while (names()[0]?.textContent !== wanted[0]?.name || names().length < wanted.length) {
        await moment();
      }
      document.body.getBoundingClientRect();
      standing.push(performance.now() - began);
      // The next letter comes only after a frame, which neither time includes.
      await frame();
    }
  }
  root.unmount();
  return { typing, standing };
}

Object.assign(window, { typeWords });
