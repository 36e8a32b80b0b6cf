import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

let whole: WholeApplication;
beforeAll(async () => {
  whole = await startWholeApplication();
  await press('[data-nav="plugins"]');
});
afterAll(() => whole.end());

const { see, press, answer, type, waitUntilGone } = createWindowUser(() => whole.page);

const accept = (text: string) => answer('.plugin-dialog .btn-primary', text);
/** Without those that come with the application. */
const installed = async () =>
  (await whole.application.invokeInternal('pluginList')).plugins.filter(({ bundled }) => !bundled);

it('installs a plugin of the market once its review is accepted', async () => {
  await press('[aria-controls="plugins-panel-market"]');
  await press('.market-entry-name', 'Notes');
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await see('.plugin-dialog h2', 'Install Notes?');
  expect(await installed()).toEqual([]);
  await accept('Accept and install');
  await see('.plugin-dialog', 'Notes installed');
  await see('.market-sheet-lead', 'Installed');
  expect(await installed()).toMatchObject([{ id: 'tessary.notes', enabled: true }]);
});

it('ends a download that the user cancels, and installs the plugin when it is asked again', async () => {
  await press('.market-sheet .icon-btn');
  await press('.market-entry-name', 'Harbour');
  await see('.market-sheet-lead .btn-primary', 'Install v');
  whole.service.process.kill('SIGSTOP');
  try {
    await press('.market-sheet-lead .btn-primary', 'Install v');
    await accept('Accept and install');
    await press('.plugin-dialog .btn', 'Cancel download');
    await waitUntilGone('.plugin-dialog');
  } finally {
    whole.service.process.kill('SIGCONT');
  }
  expect(await installed()).toHaveLength(1);
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await accept('Accept and install');
  await see('.market-sheet-lead', 'Installed');
  expect(await installed()).toHaveLength(2);
});

it('shows where a package was asked from that does not match its checksum', async () => {
  await press('.market-sheet .icon-btn');
  await press('.market-entry-name', 'Damaged package');
  await press('.market-sheet-lead .btn-primary', 'Install v');
  await accept('Accept and install');
  await see('.install-failure', "Couldn't install Damaged package");
  await see('.plugin-dialog .btn-primary', 'Retry');
  await press('.plugin-dialog .btn', 'Close');
  await press('.market-sheet .icon-btn');
  expect(await installed()).toHaveLength(2);
});

it('writes a new plugin, loads it after its review, and opens its folder', async () => {
  const folder = join(whole.folder, 'buoy');
  await mkdir(folder);
  vi.spyOn(whole.shell.dialogs, 'open').mockResolvedValue({ paths: [folder] });
  await press('header .plugins-menu-wrap button');
  await press('[data-action="newFromTemplate"]');
  await press('.plugin-templates label', 'Everything');
  await press('.plugin-dialog .btn-primary', 'Choose folder');
  await see('.plugin-dialog h2', 'Load ');
  expect(await installed()).toHaveLength(2);
  await accept('Load plugin');
  await see('.toast', 'opened for development');
  expect(await installed()).toHaveLength(3);
  await press('[data-nav="plugins"]');
  await press('[aria-controls="plugins-panel-installed"]');
  await see('.plugins-row', 'Local');
  await press('[aria-label="Plugin settings"]');
  await type('.plugin-dialog .field-input', 'Ahoy');
  await press('.plugin-dialog .btn-primary', 'Save settings');
  await vi.waitFor(async () => {
    const made = (await installed()).find(({ source }) => source === 'dev');
    expect(made?.settings?.[0]).toMatchObject({ value: 'Ahoy' });
  });
});
