import './shortcuts-pane.css';
import { Ban } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { useTranslator, windowBridge } from '#renderer/foundation';
import {
  Button,
  joinClassNames,
  KeyRecorder,
  SettingsCard,
  SettingsRow,
  scaledIcon,
  TooltipButton,
  UndoIcon,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import {
  isAllowedKeybinding,
  isReservedKeybinding,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcut,
  keybindingFromKeyboardEvent,
  resolveKeybinding,
} from '#shared/keys';
import { findConflict, withBinding } from './changes.ts';

const DisableIcon = scaledIcon(Ban);

const GROUPS = ['navigation', 'agent', 'window'] as const;

/** Dictation is still to come, and its keys with it. */
const SHOWN = KEYBOARD_SHORTCUTS.filter(({ id }) => !id.startsWith('voice'));

const platform = windowBridge()?.platform ?? 'linux';

const NO_OVERRIDES: KeybindingOverrides = {};

/** Every shortcut of the application, to be changed by pressing other keys. */
export function ShortcutsPane() {
  const { t } = useTranslator();
  const overrides = useAppStore((state) => state.settings?.keybindings) ?? NO_OVERRIDES;
  const [recording, setRecording] = useState<string>();
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<{ id: string; text: string }>();

  const save = async (keybindings: KeybindingOverrides, id: string) => {
    setSaving(true);
    setProblem(undefined);
    try {
      await useAppStore.getState().saveSettings({ keybindings });
      setRecording(undefined);
    } catch (error) {
      setProblem({ id, text: messageOf(error) || t('settings.shortcutSaveFailed') });
    } finally {
      setSaving(false);
    }
  };

  /** Undefined restores the default, null switches the shortcut off. */
  const assign = (shortcut: KeyboardShortcut, binding: string | null | undefined) => {
    const next = withBinding(overrides, shortcut, binding, platform);
    const taken = findConflict(shortcut, next, overrides, platform);
    if (!taken) return void save(next, shortcut.id);
    const action = t(`settings.shortcutAction.${taken.id}`);
    setProblem({ id: shortcut.id, text: t('settings.shortcutConflict', { action }) });
  };

  const press = (shortcut: KeyboardShortcut, event: KeyboardEvent) => {
    const binding = keybindingFromKeyboardEvent(event, platform);
    const refuse = (text: string) => setProblem({ id: shortcut.id, text });
    if (!binding || !isAllowedKeybinding(binding)) {
      refuse(t('settings.shortcutRequiresModifier'));
    } else if (isReservedKeybinding(binding, platform)) refuse(t('settings.shortcutReserved'));
    else assign(shortcut, binding);
  };

  const restoreAll = (
    <Button
      variant="ghost"
      size="sm"
      disabled={isSaving || Object.keys(overrides).length === 0}
      onClick={() => {
        setRecording(undefined);
        void save({}, '');
      }}
    >
      <UndoIcon size={14} />
      {t('settings.shortcutResetAll')}
    </Button>
  );
  return (
    <SettingsCard title={t('settings.keyboard')} action={restoreAll}>
      {GROUPS.map((group) => (
        <section key={group} className="shortcut-group">
          <h4>{t(`settings.shortcutGroup.${group}`)}</h4>
          {SHOWN.filter((shortcut) => shortcut.group === group).map((shortcut) => {
            const { id } = shortcut;
            const action = t(`settings.shortcutAction.${id}`);
            const binding = resolveKeybinding(shortcut, overrides, platform);
            const isChanged = Object.hasOwn(overrides, id);
            const isRecording = recording === id;
            return (
              <SettingsRow
                key={id}
                title={action}
                problem={problem?.id === id ? problem.text : undefined}
              >
                <span
                  className={joinClassNames(
                    'shortcut-actions',
                    (isChanged || isRecording) && 'is-shown',
                  )}
                >
                  <TooltipButton
                    className="icon-btn"
                    tooltip={t('settings.shortcutReset', { action })}
                    disabled={isSaving || !isChanged}
                    onClick={() => assign(shortcut, undefined)}
                  >
                    <UndoIcon size={14} />
                  </TooltipButton>
                  <TooltipButton
                    className="icon-btn"
                    tooltip={t('settings.shortcutDisable', { action })}
                    disabled={isSaving || binding === null}
                    onClick={() => assign(shortcut, null)}
                  >
                    <DisableIcon size={14} />
                  </TooltipButton>
                </span>
                <KeyRecorder
                  label={t('settings.shortcutChange', { action })}
                  platform={platform}
                  binding={binding}
                  isRecording={isRecording}
                  disabled={isSaving && !isRecording}
                  onRecord={(wanted) => {
                    setRecording(wanted ? id : undefined);
                    setProblem(undefined);
                  }}
                  onPress={(event) => press(shortcut, event)}
                />
              </SettingsRow>
            );
          })}
        </section>
      ))}
    </SettingsCard>
  );
}
