/*
 * Lays out the settings that shape how the agent behaves: a card for the permission mode, a card
 * of defaults and the card for prompt enhancement. Rows are given the name of a setting, and the
 * choice rows also a table from each value to the key of its text, so the pane passes no values
 * down and keeps no state. Only the permission mode has its row built here, because its value is
 * normalized before the menu shows it.
 */
import { useTranslator } from '#renderer/foundation';
import { SettingsCard, SettingsMenuSelect, SettingsRow } from '#renderer/kit';
import { normalizeGlobalPermissionMode } from '#shared/chat';
import { PromptEnhancementCard } from '../enhancement/prompt-enhancement-card.tsx';
import { ChoiceRow, optionsOf, ToggleRow } from '../rows.tsx';
import { useSetting } from '../use-setting.ts';
import { CommandShellRow } from './command-shell-row.tsx';
import { LargePasteThresholdRow } from './paste-threshold-row.tsx';
import { PERMISSION_MODES } from './permission-modes.ts';

/**
 * The keys on the left are the values to choose between, the strings on the right are only text
 * keys. Rewording an option therefore happens in the texts, while renaming a key here changes the
 * value itself.
 */
const MODES = {
  agent: 'settings.modeAgent',
  plan: 'settings.modePlan',
  goal: 'settings.modeGoal',
} as const;

const LINK_TARGETS = {
  workpanel: 'settings.linkOpenTargetWorkpanel',
  external: 'settings.linkOpenTargetExternal',
} as const;

const THINKING_DISPLAYS = {
  detailed: 'settings.thinkingDisplayDetailed',
  compact: 'settings.thinkingDisplayCompact',
} as const;

const CONTEXT_DISPLAYS = {
  remaining: 'settings.contextUsageDisplayRemaining',
  used: 'settings.contextUsageDisplayUsed',
} as const;

function PermissionModeRow() {
  const { t } = useTranslator();
  // The value is normalized at each render and not written back, so opening the pane changes
  // nothing. A pick in the menu goes straight to `change`, and `problem` appears on the same row.
  const { value, problem, change } = useSetting('defaultPermissionMode');
  return (
    <SettingsRow
      titleKey="settings.permissionMode"
      description={t('settings.permissionModeDesc')}
      problem={problem}
    >
      <SettingsMenuSelect
        label={t('settings.permissionMode')}
        value={normalizeGlobalPermissionMode(value)}
        options={optionsOf(PERMISSION_MODES, t)}
        onChange={change}
      />
    </SettingsRow>
  );
}

/** How new sessions begin, and how one works with the agent. */
export function AiPane() {
  return (
    <>
      <SettingsCard titleKey="settings.permissions">
        <PermissionModeRow />
      </SettingsCard>
      <SettingsCard titleKey="settings.defaultsTitle">
        <ChoiceRow
          name="defaultMode"
          title="settings.mode"
          description="settings.modeDesc"
          choices={MODES}
        />
        <CommandShellRow />
        <ChoiceRow name="linkOpenTarget" title="settings.linkOpenTarget" choices={LINK_TARGETS} />
        <ChoiceRow
          name="thinkingDisplayMode"
          title="settings.thinkingDisplayMode"
          description="settings.thinkingDisplayModeDesc"
          choices={THINKING_DISPLAYS}
        />
        <ChoiceRow
          name="contextUsageDisplay"
          title="settings.contextUsageDisplay"
          choices={CONTEXT_DISPLAYS}
        />
        <ToggleRow
          name="enterToSend"
          title="settings.enterToSend"
          description="settings.enterToSendDesc"
          isOnByDefault
        />
        <ToggleRow
          name="infiniteProviderRetry"
          title="settings.infiniteProviderRetry"
          description="settings.infiniteProviderRetryDesc"
        />
        <ToggleRow
          name="smoothStreaming"
          title="settings.smoothStreaming"
          description="settings.smoothStreamingDesc"
          isOnByDefault
        />
        <LargePasteThresholdRow />
      </SettingsCard>
      <PromptEnhancementCard />
    </>
  );
}
