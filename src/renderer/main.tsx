import { createRoot } from 'react-dom/client';
import { followUiLanguage, translator } from '#renderer/foundation';
import {
  installDoubleClickGuard,
  installHeldEnterGuard,
  installLinkAddresses,
  installScrollMarker,
  installUndoGuard,
} from '#renderer/kit';
import { followAppearance, MainWindowRoot, PluginLauncher, startMainWindow } from '#renderer/shell';
import { useAppStore } from '#renderer/store';
import { PLUGIN_LAUNCHER_TITLE } from '#shared/app';
import { messageOf } from '#shared/errors';

/** The page for a failure that leaves nothing to draw; it needs no style sheet. */
function crashPage(error: unknown): HTMLElement {
  const page = document.createElement('main');
  page.style.cssText =
    'height: 100%; padding: 48px; color: #eee; background: #201e1a; font-family: sans-serif';
  const title = document.createElement('h1');
  title.textContent = translator.t('app.uiCrashed');
  const reason = document.createElement('pre');
  reason.style.cssText = 'color: #f2a39b; white-space: pre-wrap';
  reason.textContent = messageOf(error);
  page.append(title, reason);
  return page;
}

const surface = new URLSearchParams(location.search).get('surface');
const isLauncher = surface === 'plugin-launcher';
followAppearance();
if (isLauncher) {
  document.title = PLUGIN_LAUNCHER_TITLE;
} else {
  startMainWindow();
  // The first code does not stand in another face for a moment, in which its lines are longer.
  void document.fonts.load('1em "Geist Mono Variable"');
}
// The language is known before anything is drawn.
await followUiLanguage(useAppStore);
installScrollMarker(document);
installUndoGuard();
installHeldEnterGuard();
installDoubleClickGuard();
installLinkAddresses();

const root = document.getElementById('root');
if (!root) throw new Error('root element missing');
try {
  createRoot(root).render(isLauncher ? <PluginLauncher /> : <MainWindowRoot />);
} catch (error) {
  root.replaceChildren(crashPage(error));
}
