/*
 * Shows the settings card for improving drafts, with a row for the template and the rows for model
 * and thinking level. It reads the settings from the store and hands them down; the template is
 * edited in a sheet that a button opens.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { EditIcon, SettingsCard, SettingsRow, TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { isValidPromptEnhancementUserTemplate } from '#shared/prompts';
import { PromptEnhancementModelRows } from './enhancement-model-rows.tsx';
import { PromptTemplateSheet } from './prompt-template-sheet.tsx';

/** How drafts are improved before they are sent: by which model, and in which words it is asked. */
export function PromptEnhancementCard() {
  const { t } = useTranslator();
  const settings = useAppStore((state) => state.settings);
  const [isEditing, setEditing] = useState(false);
  // Stands after the hooks, because React needs the same hooks to run on each render.
  if (!settings) return null;
  // The flag alone is not enough: a stored template that fails the check is not shown as active.
  const isCustom =
    settings.promptEnhancementCustomTemplate === true &&
    isValidPromptEnhancementUserTemplate(settings.promptEnhancementUserTemplate);
  // The sheet is mounted only while editing, so each opening starts from the settings as they are
  // then.
  return (
    <SettingsCard titleKey="settings.promptEnhancementTitle">
      <SettingsRow
        titleKey="settings.promptEnhancementCustomTemplate"
        description={t('settings.promptEnhancementCustomTemplateDesc')}
        detail={isCustom && t('settings.promptEnhancementCustomTemplateActive')}
      >
        <TooltipButton
          className="icon-btn settings-icon-button"
          tooltip={t('settings.promptEnhancementEdit')}
          onClick={() => setEditing(true)}
        >
          <EditIcon />
        </TooltipButton>
      </SettingsRow>
      <PromptEnhancementModelRows settings={settings} />
      {isEditing && <PromptTemplateSheet settings={settings} onClose={() => setEditing(false)} />}
    </SettingsCard>
  );
}
