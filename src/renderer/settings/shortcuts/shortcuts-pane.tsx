/*
 * Shows the application's shortcuts by group and saves changes to them, with the plugins'
 * shortcuts below. Only deviations from the defaults are stored: a missing entry means the
 * default, and null means switched off. Pressing keys, resetting and disabling all go through
 * `assign`, which builds the next overrides, looks for a conflict and starts the save. Restoring
 * everything skips that check and saves an empty set. The rows are drawn from the store, so they
 * change once the save arrives there.
 */
import './shortcuts-pane.css';
import { Ban } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { errorText, showErrorToast } from '#renderer/commands';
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
import {
  HOST_GLOBAL_SHORTCUT_IDS,
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcut,
  keybindingFromKeyboardEvent,
  resolveKeybinding,
} from '#shared/keys';
import { bindingProblem, findConflict, withBinding } from './changes.ts';
import { PluginShortcuts } from './plugin-shortcuts.tsx';

const DisableIcon = scaledIcon(Ban);

/**
 * The order of the groups on the page. A shortcut whose group is not named here gets no row.
 */
const SHORTCUT_GROUPS = ['navigation', 'agent', 'window'] as const;

const platform = windowBridge()?.platform ?? 'linux';

/**
 * One shared object, so the overrides keep their identity between renders while none are stored.
 */
const NO_OVERRIDES: KeybindingOverrides = {};

/** Stands for the id of a shortcut when the defaults of all are restored. */
const ALL = 'all';

/** A button that has done its work rests, and would lose the keyboard: the keys beside it take it. */
const stayInRow = (button: HTMLElement) =>
  button.closest('.settings-row')?.querySelector<HTMLElement>('.shortcut-recorder')?.focus();

/** Every shortcut of the application, to be changed by pressing other keys. */
export function ShortcutsEditor() {
  const { t } = useTranslator();
  const overrides = useAppStore((state) => state.settings?.keybindings) ?? NO_OVERRIDES;
  // Holds the id of the one shortcut that listens for keys. `saving` works alike but can also be
  // `ALL`, which matches no row and so disables every recorder.
  const [recording, setRecording] = useState<string>();
  const [saving, setSaving] = useState<string>();
  const [problem, setProblem] = useState<{ id: string; text: string }>();
  const isSaving = saving !== undefined;

  // Takes the complete set of overrides, not just the changed one; `id` only says where progress
  // and problems are shown.
  const save = async (keybindings: KeybindingOverrides, id: string) => {
    setSaving(id);
    setProblem(undefined);
    try {
      await useAppStore.getState().saveSettings({ keybindings });
      // Reached only on success, so after a failure the row still listens for keys.
      setRecording(undefined);
    } catch (error) {
      // A failure of all has no row to show it.
      if (id === ALL) showErrorToast(error);
      // An error with an empty text gets the general message as well.
      setProblem({ id, text: errorText(error) || t('settings.shortcutSaveFailed') });
    } finally {
      setSaving(undefined);
    }
  };

  /** Undefined restores the default, null switches the shortcut off. Answers whether it can be. */
  const assign = (shortcut: KeyboardShortcut, binding: string | null | undefined) => {
    // The changed shortcut is resolved with the new overrides, the others with the present ones.
    // Restoring a default is checked too: if `newTask` goes back to Mod+N while `abort` has been
    // given Mod+N, `abort` is reported and nothing is saved.
    const next = withBinding(overrides, shortcut, binding, platform);
    const taken = findConflict(shortcut, next, overrides, platform);
    if (taken) {
      const action = t(`settings.shortcutAction.${taken.id}`);
      setProblem({ id: shortcut.id, text: t('settings.shortcutConflict', { action }) });
    } else void save(next, shortcut.id);
    // True means that the save has begun, not that it has succeeded; a later failure appears as
    // the row's problem.
    return !taken;
  };

  const press = (shortcut: KeyboardShortcut, event: KeyboardEvent) => {
    const binding = keybindingFromKeyboardEvent(event, platform);
    // Must come before `assign`: a press that gives no binding is null and is refused here,
    // whereas `assign` would take null as switching the shortcut off.
    const refused = bindingProblem(binding, platform);
    if (refused) setProblem({ id: shortcut.id, text: t(refused) });
    else assign(shortcut, binding);
  };

  const restoreAll = (
    <Button
      variant="ghost"
      size="sm"
      disabled={isSaving || Object.keys(overrides).length === 0}
      onClick={() => {
        // Ends any recording first, so no row goes on listening while all are being restored.
        setRecording(undefined);
        void save({}, ALL);
      }}
    >
      <UndoIcon size={14} />
      {t('settings.shortcutResetAll')}
    </Button>
  );
  return (
    <SettingsCard titleKey="settings.keyboard" action={restoreAll}>
      {SHORTCUT_GROUPS.map((group) => (
        <section key={group} className="shortcut-group">
          <h4>{t(`settings.shortcutGroup.${group}`)}</h4>
          {KEYBOARD_SHORTCUTS.filter((shortcut) => shortcut.group === group).map((shortcut) => {
            const { id } = shortcut;
            const action = t(`settings.shortcutAction.${id}`);
            // Null when the shortcut is switched off, which also disables the button for that.
            const binding = resolveKeybinding(shortcut, overrides, platform);
            // Asks for the entry, not its value: with `{ abort: null }` the shortcut is off, yet
            // it counts as changed and can be reset.
            const isChanged = Object.hasOwn(overrides, id);
            const isRecording = recording === id;
            return (
              <SettingsRow
                key={id}
                titleKey={`settings.shortcutAction.${id}`}
                detail={
                  // On macOS, hearing the keys of other applications needs the user's permission.
                  platform === 'darwin' &&
                  HOST_GLOBAL_SHORTCUT_IDS.includes(id) &&
                  t('settings.shortcutNeedsLeave')
                }
                problem={problem?.id === id ? problem.text : undefined}
              >
                <span
                  className={joinClassNames(
                    'shortcut-actions',
                    (isChanged || isRecording) && 'is-shown',
                  )}
                >
                  <TooltipButton
                    className="icon-btn shortcut-reset"
                    tooltip={t('settings.shortcutReset', { action })}
                    disabled={isSaving || !isChanged}
                    onClick={({ currentTarget }) => {
                      // Focus moves only if the save began, since the button then becomes
                      // disabled. After a conflict it stays usable and keeps the focus.
                      if (assign(shortcut, undefined)) stayInRow(currentTarget);
                    }}
                  >
                    <UndoIcon size={14} />
                  </TooltipButton>
                  <TooltipButton
                    className="icon-btn shortcut-disable"
                    tooltip={t('settings.shortcutDisable', { action })}
                    disabled={isSaving || binding === null}
                    onClick={({ currentTarget }) => {
                      // Null, unlike the undefined of the reset above, is stored as an override of
                      // its own.
                      if (assign(shortcut, null)) stayInRow(currentTarget);
                    }}
                  >
                    <DisableIcon size={14} />
                  </TooltipButton>
                </span>
                <KeyRecorder
                  label={t('settings.shortcutChange', { action })}
                  platform={platform}
                  binding={binding}
                  isRecording={isRecording}
                  disabled={isSaving && saving !== id}
                  onRecord={(wanted) => {
                    // Starting here ends recording elsewhere, and an old problem goes away with
                    // either change.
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
      <PluginShortcuts overrides={overrides} />
    </SettingsCard>
  );
}
