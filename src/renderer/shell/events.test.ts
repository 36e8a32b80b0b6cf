/*
 * Runs the wired shell events against a scripted main process and holds answers back to force
 * awkward orders. The first test lets a settings change overtake a start and then a save, and
 * expects the newer theme to win. The second deletes the session on screen during dictation and
 * expects the page to leave it only afterwards, with the text kept.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { changeDraft, getDraft, HOME_DRAFT_KEY, useAppStore } from '#renderer/store';
import type { PluginTheme } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { createPage, session, signal } from '#test/page-store';
import { useDictation } from '../composer/voice/dictation.ts';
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
  // The theme joins the list before the push, because the handler reads the themes first and the
  // settings after them.
  themes.push({ id: DUSK, pluginId: 'demo', label: 'Dusk', base: 'light', css: '' });
  stored.theme = DUSK;
  page.push('settingsChanged', { theme: DUSK });
  await vi.waitFor(() => expect(settings()?.theme).toBe(DUSK));
  // Only now can the start finish; what it read earlier must not bring the light theme back.
  slow.tell();
  await started;
  expect(settings()?.theme).toBe(DUSK);
  expect(useAppStore.getState().pluginThemes).toMatchObject([{ id: DUSK }]);

  const written = signal();
  page.script.settingsSet = (change) => {
    // The copy freezes the answer at the moment of writing. It still names the plugin's theme when
    // it arrives, although the stored theme is dark by then.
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

it('keeps a deleted session on screen until what is dictated there has been written down', async () => {
  const page = createPage();
  onTestFinished(wireShellEvents());
  await page.list(session('s'));
  await useAppStore.getState().refreshSessions();
  await useAppStore.getState().selectSession('s');
  page.script.sessionList = () => ({ sessions: [] });
  page.script.sessionGet = () => ({ session: null });
  useDictation.setState({ phase: 'listening' });
  const tell = async () => {
    page.push('sessionsChanged', { reason: 'mcp.session' });
    await vi.waitFor(() => expect(useAppStore.getState().sessions).toEqual([]));
    // The handler goes on after the list is empty, so a short wait gives it time to leave the
    // session, or to show that it does not.
    await new Promise((resolve) => setTimeout(resolve, 20));
  };
  await tell();
  expect(useAppStore.getState().activeSessionId).toBe('s');
  changeDraft('s', { text: 'said' });
  useDictation.setState({ phase: 'idle' });
  // The session is off the list already, so this push acts on the row that was remembered while
  // dictation went on.
  await tell();
  expect(useAppStore.getState().activeSessionId).toBeUndefined();
  expect(getDraft(HOME_DRAFT_KEY).text).toBe('said');
});
