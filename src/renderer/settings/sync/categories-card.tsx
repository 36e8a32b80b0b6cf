/*
 * Shows a checkbox for each sync category and passes changes to the sync object, which holds the
 * choices. A warning appears as long as credentials are among them.
 */
import { useTranslator } from '#renderer/foundation';
import { Checkbox, SettingsCard } from '#renderer/kit';
import { CONFIG_SYNC_CATEGORIES, SYNC_CATEGORY_ROWS } from './categories.ts';
import type { Sync } from './use-sync.ts';

/** The categories that are shared. A change holds once the connection is saved. */
export function CategoriesCard({ sync }: { sync: Sync }) {
  const { t } = useTranslator();
  // Each click hands over a copy of all categories with one key replaced, so the other choices
  // survive and the current object isn't mutated.
  const { categories, edit } = sync;
  return (
    <SettingsCard
      titleKey="settings.configSync.categoriesTitle"
      description={t('settings.configSync.categoriesDescription')}
    >
      <div className="sync-categories">
        {CONFIG_SYNC_CATEGORIES.map((id) => (
          <Checkbox
            key={id}
            label={t(SYNC_CATEGORY_ROWS[id].labelKey)}
            checked={categories[id]}
            onChange={({ target }) => edit({ categories: { ...categories, [id]: target.checked } })}
          />
        ))}
      </div>
      {categories.credentials && (
        <p className="settings-note">{t('settings.configSync.credentialsWarning')}</p>
      )}
    </SettingsCard>
  );
}
