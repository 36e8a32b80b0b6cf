import './settings-page.css';
import { ArrowLeft, SlidersHorizontal } from 'lucide-react';
import { type ComponentType, useEffect, useState } from 'react';
import { useWindowState } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { CrashBoundary, type Icon, SearchField, scaledIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { GeneralSettings } from './panes/general.tsx';
import {
  SETTINGS_GROUP_LABEL_KEYS,
  type SettingsSection,
  visibleSettingsSections,
} from './sections.ts';

const BackIcon = scaledIcon(ArrowLeft);

/** What each section shows. */
const PANES: Record<string, { icon: Icon; content: ComponentType } | undefined> = {
  general: { icon: scaledIcon(SlidersHorizontal), content: GeneralSettings },
};

const GROUPS = Object.keys(SETTINGS_GROUP_LABEL_KEYS) as SettingsSection['group'][];

/** Those whose name or content holds the words. */
function useSections(query: string): readonly SettingsSection[] {
  const { t } = useTranslator();
  const developerMode = useAppStore((state) => state.settings?.developerMode === true);
  const wanted = query.trim().toLocaleLowerCase();
  return visibleSettingsSections(developerMode).filter(({ labelKey, keywordKeys }) =>
    [labelKey, ...keywordKeys].some((key) => t(key).toLocaleLowerCase().includes(wanted)),
  );
}

function Navigation({ current, onLeave }: { current: string; onLeave(): void }) {
  const { t } = useTranslator();
  const width = useWindowState((state) => state.sidebarWidth);
  const [query, setQuery] = useState('');
  const sections = useSections(query);
  const { setSettingsTab } = useAppStore.getState();
  return (
    <nav className="settings-nav" style={{ width }} aria-label={t('nav.settings')}>
      <SearchField
        label={t('settings.search')}
        placeholder={t('settings.searchPlaceholder')}
        autoFocus
        value={query}
        onChange={setQuery}
      />
      <div className="settings-nav-list">
        {GROUPS.map((group) => {
          const members = sections.filter((section) => section.group === group);
          if (members.length === 0) return null;
          return (
            <section key={group}>
              <h2>{t(SETTINGS_GROUP_LABEL_KEYS[group])}</h2>
              {members.map(({ id, labelKey }) => {
                const SectionIcon = PANES[id]?.icon ?? BackIcon;
                return (
                  <button
                    key={id}
                    type="button"
                    className="settings-nav-item"
                    aria-current={id === current ? 'page' : undefined}
                    onClick={() => setSettingsTab(id)}
                  >
                    <SectionIcon size={15} />
                    {t(labelKey)}
                  </button>
                );
              })}
            </section>
          );
        })}
      </div>
      <button type="button" className="settings-nav-item" onClick={onLeave}>
        <BackIcon size={15} />
        {t('settings.backToApp')}
      </button>
    </nav>
  );
}

const leave = () => useAppStore.getState().setPage('chat');

/** Lies over the whole window. Going back finds everything under it as it was left. */
export function SettingsPage() {
  const { t } = useTranslator();
  const tab = useAppStore((state) => state.settingsTab);
  const developerMode = useAppStore((state) => state.settings?.developerMode === true);
  const sections = visibleSettingsSections(developerMode);
  const shown = sections.find(({ id }) => id === tab) ?? sections[0];
  useEffect(() => {
    const leaveByKey = ({ key, isComposing, defaultPrevented }: KeyboardEvent) => {
      if (key === 'Escape' && !isComposing && !defaultPrevented) leave();
    };
    window.addEventListener('keydown', leaveByKey);
    return () => window.removeEventListener('keydown', leaveByKey);
  }, []);
  const Content = shown && PANES[shown.id]?.content;
  return (
    <div className="settings-page">
      <Navigation current={shown?.id ?? ''} onLeave={leave} />
      <main className="settings-main">
        <div className="settings-drag" />
        <div className="settings-scroll" data-scroll-owner="">
          {shown && Content && (
            <div className="settings-pane">
              <h1>{t(shown.titleKey)}</h1>
              <CrashBoundary key={shown.id}>
                <Content />
              </CrashBoundary>
            </div>
          )}
        </div>
      </main>
    </div>
  );
}
