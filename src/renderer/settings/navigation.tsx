/*
 * Draws the side column of the settings: a search field, the built-in sections under their group
 * headings, the pages that plugins add, and a button that leads out. The typed query is the sole
 * local state, and both lists are filtered from the props on each render, so there is no second
 * copy to keep in step. Choosing a built-in section writes its id to the app store, while choosing
 * a plugin page is reported to the parent through `onChoose`. In either list, the parent's
 * `current` decides which row is marked.
 */
import { ArrowLeft, Palette } from 'lucide-react';
import { useState } from 'react';
import { useWindowState } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Badge, SearchField, scaledIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ScenicThemeDestination } from '#shared/ipc';
import { legible } from '#shared/legible';
import { mentions } from '#shared/search';
import { PANES } from './panes.tsx';
import { SETTINGS_GROUP_LABEL_KEYS, type SettingsSection, settingTextsOf } from './sections.ts';
import { useInView } from './use-in-view.ts';

/**
 * Made once at module level: a component created during a render would be a new type each time,
 * and React would mount it anew.
 */
const BackIcon = scaledIcon(ArrowLeft);
const PaletteIcon = scaledIcon(Palette);
/**
 * The order of the keys in the label record is the order of the groups on screen. `Object.keys`
 * answers plain strings, hence the cast. A section whose group has no label there would not be
 * drawn.
 */
const GROUPS = Object.keys(SETTINGS_GROUP_LABEL_KEYS) as SettingsSection['group'][];

/**
 * A row for a built-in section. The click handler reads the store through `getState()`, so the row
 * does not subscribe to it; the mark follows from `isCurrent`, which the parent works out.
 */
function Item({ section, isCurrent }: { section: SettingsSection; isCurrent: boolean }) {
  const { t } = useTranslator();
  const { id, labelKey, experimentalBadgeKey } = section;
  // Capitalised because JSX takes a lowercase tag for an HTML element. `PANES` has an entry for
  // each section id, so the lookup needs no fallback.
  const SectionIcon = PANES[id].icon;
  const shown = useInView<HTMLButtonElement>(isCurrent);
  return (
    <button
      ref={shown}
      type="button"
      className="settings-nav-item"
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => useAppStore.getState().setSettingsTab(id)}
    >
      <SectionIcon size={15} />
      <span className="truncate">{t(labelKey)}</span>
      {experimentalBadgeKey && <Badge tone="warning">{t(experimentalBadgeKey)}</Badge>}
    </button>
  );
}

export interface SettingsNavigationProps {
  /**
   * Drawn in the order given, within each group; the caller has to leave out what should not be
   * listed.
   */
  sections: readonly SettingsSection[];
  /** The pages that plugins add. */
  destinations: readonly ScenicThemeDestination[];
  /** A section by its id, or a destination by its `ref`. */
  current: string | undefined;
  /**
   * Called for plugin pages alone, with their `ref`. Built-in sections bypass it and set the tab
   * in the store.
   */
  onChoose(ref: string): void;
  onLeave(): void;
}

/** The sections, and a search for those whose name or content holds the words. */
export function SettingsNavigation(props: SettingsNavigationProps) {
  const { sections, destinations, current, onChoose, onLeave } = props;
  const { t } = useTranslator();
  const width = useWindowState((state) => state.sidebarWidth);
  const [query, setQuery] = useState('');
  // Keys are translated before matching, so the search works on the words that the user sees. A
  // section stays when its name or the text of one of its settings matches: a word that occurs in
  // a single setting still brings up the whole section.
  const found = sections.filter((section) =>
    mentions(
      [section.labelKey, ...settingTextsOf(section).map(({ text }) => text)].map((key) => t(key)),
      query,
    ),
  );
  // Labels and keywords of plugins are matched as they come, without `t`, because they are texts
  // and not translation keys.
  const added = destinations.filter(({ label, keywords }) => mentions([label, ...keywords], query));
  return (
    <nav className="settings-nav" style={{ width }} aria-label={t('settings.title')}>
      <div className="settings-nav-search">
        <SearchField
          label={t('settings.search')}
          placeholder={t('settings.searchPlaceholder')}
          autoFocus
          value={query}
          onChange={setQuery}
        />
      </div>
      <div className="settings-nav-list">
        {GROUPS.map((group) => {
          // A group without a match loses its heading too. If the words match two sections of one
          // group, that heading and those two rows are what remains of the built-in part.
          const members = found.filter((section) => section.group === group);
          if (members.length === 0) return null;
          return (
            <section key={group}>
              <h2>{t(SETTINGS_GROUP_LABEL_KEYS[group])}</h2>
              {members.map((section) => (
                <Item key={section.id} section={section} isCurrent={section.id === current} />
              ))}
            </section>
          );
        })}
        {found.length === 0 && (
          <p className="settings-nav-empty" role="status">
            {t('settings.noResults')}
          </p>
        )}
        {destinations.length > 0 && (
          <section>
            <h2>{t('settings.groupExtensions')}</h2>
            {added.map(({ ref, label }) => (
              <button
                key={ref}
                type="button"
                className="settings-nav-item"
                aria-current={ref === current ? 'page' : undefined}
                onClick={() => onChoose(ref)}
              >
                <PaletteIcon size={15} />
                <span className="truncate">{legible(label)}</span>
              </button>
            ))}
          </section>
        )}
      </div>
      <button type="button" className="settings-nav-item" data-nav="back-to-app" onClick={onLeave}>
        <BackIcon size={15} />
        {t('settings.backToApp')}
      </button>
    </nav>
  );
}
