/*
 * Runs the settings actions of a page's store against settings held in memory. Each test opens a
 * page and awaits `bootstrap` before it changes anything, then compares what the store shows with
 * what was written. Failing or slow hosts are played by replacing handlers in `page.script` after
 * that start.
 */
import { expect, it } from 'vitest';
import type { AppSettings } from '#shared/settings';
import { createPage, signal } from '#test/page-store';

/** A page whose main process keeps settings. */
function openPage(stored: AppSettings) {
  // `settingsSet` merges into the object that `settingsGet` answers with, so a test can write to
  // `page.stored` as somebody else would.
  const page = createPage({
    settingsGet: () => stored,
    settingsSet: (change) => Object.assign(stored, change),
  });
  return { ...page, stored };
}

it('changes settings one after another, on top of what others have written', async () => {
  const page = openPage({ keybindings: { newTask: 'Mod+T' } });
  await page.state().bootstrap();
  page.stored.theme = 'dark';
  const bind = (id: string, binding: string) =>
    page.state().saveSettings(({ keybindings }) => ({
      keybindings: { ...keybindings, [id]: binding },
    }));
  // Both start together, yet the second function is asked only after the first write. Asked
  // earlier, it would build `keybindings` without `openSearch`, and its write would replace the
  // whole member.
  await Promise.all([bind('openSearch', 'Mod+K'), bind('openSettings', 'Mod+I')]);
  expect(page.state().settings).toMatchObject({
    theme: 'dark',
    keybindings: { newTask: 'Mod+T', openSearch: 'Mod+K', openSettings: 'Mod+I' },
  });
});

it('keeps what was not written, and goes on with the next change', async () => {
  const page = openPage({ language: 'en' });
  await page.state().bootstrap();
  // Neither call is awaited here, so the second is already queued when the first is refused.
  const refused = page.state().saveSettings({ fontScale: 9 });
  const written = page.state().saveSettings({ language: 'de' });
  await expect(refused).rejects.toThrow('fontScale is invalid');
  await written;
  expect(page.state().settings).toMatchObject({ language: 'de', fontScale: 1 });
});

it('has a change in force before it is written, and the latest of several', async () => {
  const page = openPage({ theme: 'light' });
  await page.state().bootstrap();
  const shown: unknown[] = [];
  page.store.subscribe(({ settings }) => shown.push(settings?.theme));
  const writes = ['dark', 'system'].map((theme) => page.state().saveSettings({ theme }));
  expect(page.state().settings?.theme).toBe('system');
  await Promise.all(writes);
  // The first entry is "dark" from the first call. When that write settles, the pending "system"
  // still lies over it, so "dark" must not come back.
  expect(shown.slice(1)).not.toContain('dark');
  expect(page.state().settings?.theme).toBe('system');
});

it('goes back to what is stored when a change could not be written', async () => {
  const page = openPage({ theme: 'light' });
  await page.state().bootstrap();
  page.script.settingsSet = () => {
    throw new Error('The disk is full');
  };
  const refused = page.state().saveSettings({ theme: 'dark' });
  expect(page.state().settings?.theme).toBe('dark');
  await expect(refused).rejects.toThrow('The disk is full');
  expect(page.state().settings?.theme).toBe('light');
});

it('goes back to what was stored last when nobody can say', async () => {
  const page = openPage({ theme: 'light' });
  await page.state().bootstrap();
  const fail = () => {
    throw new Error('host unavailable');
  };
  Object.assign(page.script, { settingsSet: fail, settingsGet: fail });
  // Pending changes are told apart by object, not by value, so the two "dark" ones are dropped one
  // at a time. "light" was noted before the first and is not replaced while others are pending.
  const writes = ['dark', 'system', 'dark'].map((theme) => page.state().saveSettings({ theme }));
  await Promise.allSettled(writes);
  expect(page.state().settings?.theme).toBe('light');
});

it('keeps a change that was made while the settings were read with the providers', async () => {
  const page = openPage({ theme: 'light' });
  await page.state().bootstrap();
  const { told, tell } = signal();
  page.script.settingsGet = () => ({ theme: 'light' });
  page.script.sessionList = async () => {
    await told;
    return { sessions: [] };
  };
  const refreshed = page.state().refreshProviders();
  // The save is awaited before `tell`, so it would never end if the refresh kept the settings
  // queue busy while waiting for the sessions.
  await page.state().saveSettings({ theme: 'dark' });
  tell();
  await refreshed;
  expect(page.state().settings?.theme).toBe('dark');
});
