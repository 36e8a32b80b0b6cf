/*
 * Shows one row for each setting of a plugin, keeps the edits inside the dialog and stores them in
 * a single request. The settings and their starting values are taken once, when the dialog opens.
 * Control turns a setting into a field and reports edits upwards, where `set` replaces that one
 * value. Each render looks for shortcut conflicts in the unsaved values, and a conflict blocks
 * saving. On save, readValues turns the field texts back into stored types, and only a complete
 * result is sent.
 */
import { SlidersHorizontal } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator, windowBridge } from '#renderer/foundation';
import {
  AlertIcon,
  Button,
  Input,
  KeyRecorder,
  SettingsMenuSelect,
  SettingsRow,
  SettingsToggle,
  scaledIcon,
  Textarea,
  TooltipButton,
  UndoIcon,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { PluginRecord } from '#shared/ipc';
import {
  isAllowedKeybinding,
  isReservedKeybinding,
  keybindingFromKeyboardEvent,
} from '#shared/keys';
import { legible, legibleName } from '#shared/legible';
import type { PluginSettingView } from '#shared/plugins';
import { stringOf } from '#shared/values';
import { closeDialog } from './page-state.ts';
import { PluginDialogFrame } from './review-dialog.tsx';
import { defaultField, findTakenShortcut, readValues, valuesOf } from './setting-values.ts';

export const PluginSettingsIcon = scaledIcon(SlidersHorizontal);

/**
 * Read once when the module loads. Without a window bridge, shortcuts follow the rules for Linux.
 */
const platform = windowBridge()?.platform ?? 'linux';
/**
 * Used while the store holds no keybindings, so that findTakenShortcut still gets an object.
 */
const NO_OVERRIDES = {};

interface ControlProps {
  setting: PluginSettingView;
  /**
   * In the form the field holds: JSON and numbers arrive as text and go back as text, until
   * readValues converts them on saving.
   */
  value: unknown;
  onChange(value: unknown): void;
  /** Why the keys that were pressed can't be taken. */
  onRefuse(problem: string): void;
}

/**
 * Keeps no copy of the value: what is shown comes from the dialog, and an edit appears once the
 * dialog passes it back. Only the recorder's state lives here; its hook runs for all types,
 * because hooks can't depend on the branch taken below.
 */
function Control({ setting, value, onChange, onRefuse }: ControlProps) {
  const { t } = useTranslator();
  const [isRecording, setRecording] = useState(false);
  const name = legibleName(setting.title);
  const press = (event: KeyboardEvent) => {
    const binding = keybindingFromKeyboardEvent(event, platform);
    // Keys that are refused leave both the value and the recording as they were, so the next press
    // is another try.
    if (!binding || !isAllowedKeybinding(binding) || isReservedKeybinding(binding, platform)) {
      return onRefuse(t('plugins.settingsShortcutInvalid'));
    }
    setRecording(false);
    onChange(binding);
  };
  switch (setting.type) {
    // Whatever isn't exactly true counts as off, so the first press on such a value gives true.
    case 'boolean':
      return (
        <SettingsToggle
          checked={value === true}
          label={name}
          onChange={() => onChange(value !== true)}
        />
      );
    // A value that no option has gives the index -1, and '-1' names none of the options. On the
    // way back '1' picks setting.enum[1].value, so a number stays a number and doesn't become
    // text.
    case 'select':
      return (
        <SettingsMenuSelect
          label={name}
          // Values may be numbers or texts that read the same: their place tells them apart.
          value={String(setting.enum.findIndex((option) => Object.is(option.value, value)))}
          options={setting.enum.map(({ label }, index) => ({
            value: String(index),
            label: legibleName(label),
          }))}
          onChange={(index) => onChange(setting.enum[Number(index)]?.value)}
        />
      );
    case 'shortcut':
      return (
        <KeyRecorder
          binding={typeof value === 'string' ? value : null}
          platform={platform}
          label={t('plugins.settingsShortcutChange', { name })}
          isRecording={isRecording}
          recordingText={t('plugins.settingsShortcutRecording')}
          onRecord={setRecording}
          onPress={press}
        />
      );
    // The text may be broken JSON while it is being typed. It is parsed only on saving.
    case 'json':
      return (
        <Textarea
          aria-label={name}
          className="plugin-setting-json"
          rows={4}
          value={String(value)}
          onChange={({ target }) => onChange(target.value)}
        />
      );
    // Strings and numbers share this field. The step "any" lets the browser accept decimals such
    // as 0.25, where a number input would otherwise expect whole steps.
    default:
      return (
        <Input
          aria-label={name}
          type={setting.type === 'number' ? 'number' : 'text'}
          step="any"
          value={stringOf(value)}
          onChange={({ target }) => onChange(target.value)}
        />
      );
  }
}

/** The settings of a plugin. All are saved together, or none. */
export function PluginSettingsDialog({ plugin }: { plugin: PluginRecord }) {
  const { t } = useTranslator();
  // The list of plugins is read anew at any time; what was typed stays.
  const [settings] = useState(() => plugin.settings ?? []);
  // Filled once from the settings kept above, so both have the same keys.
  const [values, setValues] = useState(() => valuesOf(settings));
  // With a key the text appears in the row of that setting, ahead of a shortcut conflict there;
  // without one it appears below all rows.
  const [problem, setProblem] = useState<{ key?: string; text: string }>();
  const [isSaving, setSaving] = useState(false);
  const overrides = useAppStore((state) => state.settings?.keybindings) ?? NO_OVERRIDES;
  // Worked out anew from the unsaved values, so a conflict shows at once and goes when either side
  // changes. If two settings hold the same keys, the first in the list is named.
  const taken = findTakenShortcut(settings, values, overrides, platform);

  // The last problem may concern the value that is being replaced, so it goes with it.
  const set = (key: string, value: unknown) => {
    setValues({ ...values, [key]: value });
    setProblem(undefined);
  };
  const save = async () => {
    if (taken) return;
    const read = readValues(settings, values);
    // One unreadable JSON text stops the whole save before anything is sent. readValues returns
    // only the key, so the title for the message is looked up here.
    if ('unreadable' in read) {
      const { title = '' } = settings.find(({ key }) => key === read.unreadable) ?? {};
      const text = t('plugins.settingsInvalidJson', { name: legibleName(title) });
      return setProblem({ key: read.unreadable, text });
    }
    setSaving(true);
    setProblem(undefined);
    try {
      // Holds a value for every setting, also for those left at their default.
      await api.setPluginSettings(plugin.id, read.stored);
      // The dialog closes before the list is read again. A failed refresh has its own catch, so it
      // can't end up below as a failed save of values that are already stored.
      closeDialog();
      await useAppStore.getState().refreshPlugins().catch(showErrorToast);
    } catch (error) {
      // The dialog stays open with all that was typed, and the buttons work again for another try.
      setProblem({ text: messageOf(error) });
      setSaving(false);
    }
  };
  return (
    <PluginDialogFrame
      titleKey="plugins.settingsTitle"
      name={plugin.name ?? plugin.id}
      icon={<PluginSettingsIcon size={17} />}
      className="is-settings"
      busy={isSaving}
      staysOpen
      closeLabel={t('plugins.closeSettings')}
      onClose={closeDialog}
      buttons={
        <>
          <Button variant="ghost" disabled={isSaving} onClick={closeDialog}>
            {t('plugins.cancel')}
          </Button>
          <Button variant="primary" disabled={Boolean(taken)} busy={isSaving} onClick={save}>
            {t(isSaving ? 'settings.saving' : 'plugins.settingsSave')}
          </Button>
        </>
      }
    >
      <p className="plugin-dialog-lede">{t('plugins.settingsHint')}</p>
      <div>
        {settings.map((setting) => {
          const { key, title, description, type } = setting;
          // Compares field contents, not stored values. For JSON these are texts, so the same data
          // with other spacing counts as changed and can be reset.
          const isDefault = Object.is(values[key], defaultField(setting));
          return (
            <SettingsRow
              key={key}
              title={legibleName(title)}
              description={typeof description === 'string' ? legible(description) : undefined}
              detail={type === 'shortcut' && t('plugins.settingsPluginScope')}
              problem={
                (problem?.key === key && problem.text) ||
                (taken === key && t('plugins.settingsShortcutConflict'))
              }
            >
              <TooltipButton
                className="icon-btn"
                tooltip={t('plugins.settingsReset')}
                ariaLabel={t('common.labelled', {
                  label: t('plugins.settingsReset'),
                  value: legibleName(title),
                })}
                disabled={isDefault}
                onClick={() => set(key, defaultField(setting))}
              >
                <UndoIcon size={14} />
              </TooltipButton>
              <Control
                setting={setting}
                value={values[key]}
                onChange={(value) => set(key, value)}
                onRefuse={(text) => setProblem({ key, text })}
              />
            </SettingsRow>
          );
        })}
      </div>
      {problem && !problem.key && (
        <p className="field-error" role="alert">
          <AlertIcon size={14} />
          {problem.text}
        </p>
      )}
    </PluginDialogFrame>
  );
}
