/*
 * Edits the two settings that say where the catalogue of plugins is read from: the kind of source
 * and, for a custom one, its address. Both values come from the store and go back through the same
 * save, which stores the change first and then tells the parent to read the catalogue again. The
 * address row exists only while the custom source is chosen and holds a draft of its own until the
 * field is left.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Input,
  SettingsMenuSelect,
  SettingsRow,
  useKeptValue,
  useSavedWhenLeft,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { AppSettings } from '#shared/settings';

/**
 * The keys are the stored values, and their order is the order of the menu.
 */
const SOURCES = {
  official: 'settings.marketProviderOfficial',
  github: 'settings.marketProviderGithub',
  mirror: 'settings.marketProviderMirror',
  custom: 'settings.marketProviderCustom',
} as const;

type Source = keyof typeof SOURCES;

type MarketSettings = Pick<AppSettings, 'pluginMarketSource' | 'pluginMarketCustomUrl'>;

function AddressRow({ stored, onChange }: { stored: string; onChange(address: string): void }) {
  const { t } = useTranslator();
  // The stored address is taken only when the row is mounted. The parent uses the address as the
  // key of the row, so a newly stored one mounts a fresh row with the right text.
  const [typed, setTyped] = useState(stored);
  // Surrounding spaces do not count as a change: leaving the field with " abc " over a stored
  // "abc" saves nothing and does not read the catalogue again.
  const keep = () => {
    const address = typed.trim();
    if (address !== stored) onChange(address);
  };
  const leaving = useSavedWhenLeft(keep);
  return (
    <SettingsRow
      titleKey="settings.marketCustomUrl"
      description={t('settings.marketCustomUrlDesc')}
    >
      <Input
        type="url"
        className="market-address"
        aria-label={t('settings.marketCustomUrl')}
        placeholder={t('settings.marketCustomUrlPlaceholder')}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        {...leaving}
      />
    </SettingsRow>
  );
}

/** Lets the user choose where the catalogue of plugins comes from. `onChange` reads the new one. */
export function MarketSourceSettings({ onChange }: { onChange(): void }) {
  const { t } = useTranslator();
  const source = useAppStore((state) => state.settings?.pluginMarketSource) ?? 'official';
  const address = useAppStore((state) => state.settings?.pluginMarketCustomUrl) ?? '';
  // The order matters: onChange must run after the settings are stored, or the catalogue could
  // still be read from the old source. If saving fails, onChange does not run and the failure goes
  // back to the caller.
  const save = async (change: MarketSettings) => {
    await useAppStore.getState().saveSettings(change);
    onChange();
  };
  const chosen = useKeptValue<Source>(source, (value) => save({ pluginMarketSource: value }));
  const typed = useKeptValue(address, (value) => save({ pluginMarketCustomUrl: value }));
  return (
    <div className="market-source">
      <SettingsRow
        titleKey="settings.marketProviderTitle"
        problem={chosen.problem ?? typed.problem}
      >
        <SettingsMenuSelect
          label={t('settings.marketProvider')}
          value={chosen.value}
          options={(Object.keys(SOURCES) as Source[]).map((value) => ({
            value,
            label: t(SOURCES[value]),
          }))}
          onChange={(value) => void chosen.change(value)}
        />
      </SettingsRow>
      {chosen.value === 'custom' && (
        <AddressRow key={address} stored={address} onChange={(value) => void typed.change(value)} />
      )}
    </div>
  );
}
