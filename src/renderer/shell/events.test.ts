import { expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '#renderer/store';
import type { PluginTheme } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { createPage, signal } from '#test/page-store';
import { wireShellEvents } from './events.ts';

const DUSK = 'plugin:demo:dusk';

it('shows the theme that a plugin chooses while the page starts or saves something', async () => {
  const stored: AppSettings = { theme: 'light' };
  const slow = signal();
  const themes: PluginTheme[] = [];
  const page = createPage({
    settingsGet: () => stored,
    pluginThemes: () => themes,
    appHealth: () => slow.told.then(() => ({ ok: true })),
  });
  onTestFinished(wireShellEvents());
  const settings = () => useAppStore.getState().settings;

  const started = useAppStore.getState().bootstrap();
  themes.push({ id: DUSK, pluginId: 'demo', label: 'Dusk', base: 'light', css: '' });
  stored.theme = DUSK;
  page.push('settingsChanged', { theme: DUSK });
  await vi.waitFor(() => expect(settings()?.theme).toBe(DUSK));
  slow.tell();
  await started;
  expect(settings()?.theme).toBe(DUSK);
  expect(useAppStore.getState().pluginThemes).toMatchObject([{ id: DUSK }]);

  const written = signal();
  page.script.settingsSet = (change) => {
    const answer = { ...Object.assign(stored, change) };
    return written.told.then(() => answer);
  };
  const saved = useAppStore.getState().saveSettings({ fontFamily: 'Bitter' });
  await vi.waitFor(() => expect(stored.fontFamily).toBe('Bitter'));
  stored.theme = 'dark';
  page.push('settingsChanged', { theme: 'dark' });
  written.tell();
  await saved;
  await vi.waitFor(() => expect(settings()).toMatchObject({ theme: 'dark', fontFamily: 'Bitter' }));
});
