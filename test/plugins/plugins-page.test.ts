import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

let whole: WholeApplication;
beforeAll(async () => {
  whole = await startWholeApplication();
  await press('[data-nav="plugins"]');
});
afterAll(() => whole.end());

const PATIENCE = 20_000;

/** Waits for an element with this text, and does something with it. */
const withElement = (selector: string, text: string, action = '') =>
  vi.waitFor(async () => {
    const isFound = await whole.page.evaluate(`(() => {
      const found = [...document.querySelectorAll(${JSON.stringify(selector)})]
        .find((element) => element.textContent.includes(${JSON.stringify(text)}) && !element.disabled);
      if (found) found${action};
      return Boolean(found);
    })()`);
    if (!isFound) throw new Error(`There is no ${selector} with "${text}"`);
  }, PATIENCE);
const expectText = (selector: string, text: string) => withElement(selector, text);
const press = (selector: string, text = '') => withElement(selector, text, '.click()');

/** Reads the review for a moment, as its buttons want it. */
async function accept(text: string) {
  await expectText('.plugin-dialog .btn-primary', text);
  await new Promise((passed) => setTimeout(passed, 600));
  await press('.plugin-dialog .btn-primary', text);
}
/** Without those that come with the application. */
const installed = async () =>
  (await whole.application.invokeInternal('pluginList')).plugins.filter(({ bundled }) => !bundled);

it('installs a plugin of the market once its review is accepted', async () => {
  await press('[aria-controls="plugins-panel-market"]');
  await press('.market-entry-name', 'Notes');
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await expectText('.plugin-dialog h2', 'Install Notes?');
  expect(await installed()).toEqual([]);
  await accept('Accept and install');
  await expectText('.plugin-dialog', 'Notes installed');
  await expectText('.market-sheet-lead', 'Installed');
  expect(await installed()).toMatchObject([{ id: 'tessary.notes', enabled: true }]);
});

it('ends a download that the user cancels, and installs the plugin when it is asked again', async () => {
  await press('.market-sheet .icon-btn');
  await press('.market-entry-name', 'Harbour');
  await expectText('.market-sheet-lead .btn-primary', 'Install v');
  whole.service.process.kill('SIGSTOP');
  try {
    await press('.market-sheet-lead .btn-primary', 'Install v');
    await accept('Accept and install');
    await press('.plugin-dialog .btn', 'Cancel download');
    await vi.waitFor(
      async () =>
        expect(await whole.page.evaluate(`document.querySelector('.plugin-dialog')`)).toBeNull(),
      PATIENCE,
    );
  } finally {
    whole.service.process.kill('SIGCONT');
  }
  expect(await installed()).toHaveLength(1);
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await accept('Accept and install');
  await expectText('.market-sheet-lead', 'Installed');
  expect(await installed()).toHaveLength(2);
});

it('shows where a package was asked from that does not match its checksum', async () => {
  await press('.market-sheet .icon-btn');
  await press('.market-entry-name', 'Damaged package');
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await accept('Accept and install');
  await expectText('.install-failure', "Couldn't install Damaged package");
  await expectText('.plugin-dialog .btn-primary', 'Retry');
  await press('.plugin-dialog .btn', 'Close');
  await press('.market-sheet .icon-btn');
  expect(await installed()).toHaveLength(2);
});

it('writes a new plugin, loads it after its review, and opens its folder', async () => {
  const folder = join(whole.folder, 'buoy');
  await mkdir(folder);
  vi.spyOn(whole.shell.dialogs, 'open').mockResolvedValue({ paths: [folder] });
  await press('header .plugins-icon-btn');
  await press('[data-action="newFromTemplate"]');
  await press('.plugin-templates label', 'Everything');
  await press('.plugin-dialog .btn-primary', 'Choose folder');
  await expectText('.plugin-dialog h2', 'Load ');
  expect(await installed()).toHaveLength(2);
  await accept('Load plugin');
  await expectText('.toast', 'opened for development');
  expect(await installed()).toHaveLength(3);
  await press('[data-nav="plugins"]');
  await press('[aria-controls="plugins-panel-installed"]');
  await expectText('.plugins-row', 'Local');
  await press('[aria-label="Plugin settings"]');
  await withElement('.plugin-dialog .field-input', '', `.focus()`);
  await whole.page.evaluate(
    `document.execCommand('selectAll'), document.execCommand('insertText', false, 'Ahoy')`,
  );
  await press('.plugin-dialog .btn-primary', 'Save settings');
  await vi.waitFor(async () => {
    const made = (await installed()).find(({ source }) => source === 'dev');
    expect(made?.settings?.[0]).toMatchObject({ value: 'Ahoy' });
  }, PATIENCE);
});
