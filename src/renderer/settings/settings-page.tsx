/*
 * Draws the settings page: the navigation, and beside it either a built-in section or a plugin's
 * page of themes. The built-in section follows the tab in the store, while a chosen plugin page is
 * kept in local state and takes precedence as long as it is valid. A built-in pane that needs the
 * settings waits for them, with a spinner or a retry button in its place.
 */
import './settings-page.css';
import { Suspense, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Badge, Button, CrashBoundary, RoutePending, Spinner, useKeptFocus } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { legible } from '#shared/legible';
import { SettingsNavigation } from './navigation.tsx';
import { PANES, preloadPanes, visibleSettingsSections } from './panes.tsx';
import { ScenicThemeDestinationPane } from './scenic-themes/scenic-themes-pane.tsx';
import { useScenicThemes } from './scenic-themes/use-scenic-themes.ts';
import type { SettingsSection } from './sections.ts';
import { useAnchor } from './use-anchor.ts';
import { useSettingsLoad } from './use-settings-load.ts';

const leave = () => useAppStore.getState().setPage('chat');

function Pane({ section }: { section: SettingsSection }) {
  const { t } = useTranslator();
  const { isMissing, hasFailed, retry } = useSettingsLoad();
  const { titleKey, experimentalBadgeKey } = section;
  // Panes that do not need the settings are drawn even while these are missing.
  const { content: Content, needsSettings } = PANES[section.id];
  return (
    <div className="settings-pane">
      <h1 className="settings-section-title">
        {t(titleKey)}
        {experimentalBadgeKey && <Badge tone="warning">{t(experimentalBadgeKey)}</Badge>}
      </h1>
      {isMissing && needsSettings && (
        <div className="settings-recovery" role="status">
          {!hasFailed && <Spinner />}
          {t(hasFailed ? 'errors.HOST_UNAVAILABLE' : 'common.loading')}
          {hasFailed && <Button onClick={retry}>{t('errors.action.retry')}</Button>}
        </div>
      )}
      {!(isMissing && needsSettings) && (
        <CrashBoundary>
          <Suspense fallback={<RoutePending />}>
            <Content />
          </Suspense>
        </CrashBoundary>
      )}
    </div>
  );
}

/** Lies over the whole window. Going back finds everything under it as it was left. */
export function SettingsPage() {
  const tab = useAppStore((state) => state.settingsTab);
  const developerMode = useAppStore((state) => state.settings?.developerMode === true);
  const sections = visibleSettingsSections(developerMode);
  // A tab that is hidden or unknown falls back to the first visible section.
  const shown = sections.find(({ id }) => id === tab) ?? sections[0];
  const destinations = useScenicThemes();
  // Whoever asks for a section, also for the one that was open before, gets it.
  const nonce = useAppStore((state) => state.settingsTabNonce);
  // A plugin page counts only under the nonce it was chosen with. Chosen at nonce 3, it shows
  // until the store's nonce becomes 4; then `ref` is empty and the store's tab shows, even if that
  // tab has the same name as before.
  const [chosen, setChosen] = useState({ ref: '', nonce });
  const ref = chosen.nonce === nonce ? chosen.ref : '';
  const scenic = destinations.find((destination) => destination.ref === ref);
  // An empty `ref` means that no plugin page is chosen, so the first render, before the list has
  // arrived, does not count as a loss.
  const isGone = ref !== '' && !scenic;
  useEffect(() => {
    // Its plugin was removed or switched off.
    if (isGone) useAppStore.getState().setSettingsTab('general');
  }, [isGone]);
  const current = scenic?.ref ?? shown?.id;
  const content = useRef<HTMLDivElement>(null);
  useAnchor(content);
  const page = useRef<HTMLDivElement>(null);
  useKeptFocus(page);
  useEffect(() => {
    // Loads the panes once the window is idle, or not at all if the page closes first.
    const idle = requestIdleCallback(preloadPanes);
    return () => cancelIdleCallback(idle);
  }, []);
  useEffect(() => {
    const leaveByKey = ({ key, isComposing, defaultPrevented }: KeyboardEvent) => {
      // Escape may also end text composition or be used up by something inside the page; neither
      // should close the settings.
      if (key === 'Escape' && !isComposing && !defaultPrevented) leave();
    };
    window.addEventListener('keydown', leaveByKey);
    return () => window.removeEventListener('keydown', leaveByKey);
  }, []);
  return (
    <div ref={page} className="settings-page">
      <SettingsNavigation
        sections={sections}
        destinations={destinations}
        current={current}
        onChoose={(ref) => setChosen({ ref, nonce })}
        onLeave={leave}
      />
      <main className="settings-main">
        <div className="settings-drag" />
        {/* The key scrolls each section back to its top. */}
        <div key={current} ref={content} className="settings-content" data-scroll-owner="">
          {scenic ? (
            <div className="settings-pane">
              <h1 className="settings-section-title">{legible(scenic.label)}</h1>
              <ScenicThemeDestinationPane destination={scenic} />
            </div>
          ) : (
            shown && <Pane section={shown} />
          )}
        </div>
      </main>
    </div>
  );
}
