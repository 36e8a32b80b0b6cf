/*
 * Lists the shortcuts of plugins and lets each be recorded anew or reset. A key press is turned
 * into a binding, checked for being allowed, then compared with the application's shortcuts and
 * the other plugins' before it is stored as a setting of its plugin. The plugins are then read
 * again, and the rows follow from the store. One name at a time is recording or saving, and one
 * problem shows at most.
 */
import { type KeyboardEvent, useMemo, useState } from 'react';
import { errorText, type PluginShortcut, pluginShortcutsIn } from '#renderer/commands';
import { api, useTranslator, windowBridge } from '#renderer/foundation';
import { KeyRecorder, SettingsRow, TooltipButton, UndoIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import {
  type KeybindingOverrides,
  keybindingFromKeyboardEvent,
  keybindingsEquivalent,
} from '#shared/keys';
import { bindingProblem, findHolder } from './changes.ts';

const platform = windowBridge()?.platform ?? 'linux';

/**
 * Two plugins may use the same setting key, so the plugin's id is part of the name.
 */
const nameOf = ({ pluginId, key }: PluginShortcut) => `${pluginId}/${key}`;

/** The keys of plugins that work in the window. Those of the application come first. */
export function PluginShortcuts({ overrides }: { overrides: KeybindingOverrides }) {
  const { t } = useTranslator();
  const plugins = useAppStore((state) => state.plugins);
  const projectPath = useAppStore((state) => state.workspace?.path);
  const shortcuts = useMemo(() => pluginShortcutsIn(plugins, projectPath), [plugins, projectPath]);
  const [recording, setRecording] = useState<string>();
  const [saving, setSaving] = useState<string>();
  const [problem, setProblem] = useState<{ name: string; text: string }>();
  // Comes after the hooks, which must run in the same number on every render.
  if (shortcuts.length === 0) return null;

  // Gives the conflict text if the application holds the keys. It also serves as the row's detail,
  // since an override made later can take keys that a plugin already had.
  const takenBy = (binding: string | undefined) => {
    const holder = binding && findHolder(binding, overrides, platform);
    return holder
      ? t('settings.shortcutConflict', { action: t(`settings.shortcutAction.${holder.id}`) })
      : undefined;
  };

  const assign = async (shortcut: PluginShortcut, binding: string) => {
    const name = nameOf(shortcut);
    // The shortcut itself is left out, so pressing its present keys again is no conflict.
    const other = shortcuts.find(
      (one) => nameOf(one) !== name && keybindingsEquivalent(one.binding, binding),
    );
    const taken =
      takenBy(binding) ?? (other && t('settings.shortcutConflict', { action: other.title }));
    // Recording goes on after a refusal, so other keys can be pressed at once.
    if (taken) return setProblem({ name, text: taken });
    setSaving(name);
    setProblem(undefined);
    try {
      await api.setPluginSettings(shortcut.pluginId, { [shortcut.key]: binding });
      await useAppStore.getState().refreshPlugins();
      // Ends recording only after the new binding is in the store; a failure leaves it on for
      // another try.
      setRecording(undefined);
    } catch (error) {
      setProblem({ name, text: errorText(error) || t('settings.shortcutSaveFailed') });
    } finally {
      setSaving(undefined);
    }
  };

  const press = (shortcut: PluginShortcut, event: KeyboardEvent) => {
    const binding = keybindingFromKeyboardEvent(event, platform);
    const refused = bindingProblem(binding, platform);
    if (refused) setProblem({ name: nameOf(shortcut), text: t(refused) });
    else if (binding) void assign(shortcut, binding);
  };

  return (
    <section className="shortcut-group">
      <h4>{t('nav.plugins')}</h4>
      {shortcuts.map((shortcut) => {
        const name = nameOf(shortcut);
        const { title, pluginName, binding, defaultBinding } = shortcut;
        // Without a default there is nothing to go back to, so no reset button appears.
        const isChanged = defaultBinding !== undefined && binding !== defaultBinding;
        return (
          <SettingsRow
            key={name}
            title={title}
            detail={takenBy(binding) ?? pluginName}
            problem={problem?.name === name ? problem.text : undefined}
          >
            {isChanged && (
              <TooltipButton
                className="icon-btn"
                tooltip={t('settings.shortcutReset', { action: title })}
                disabled={saving !== undefined}
                onClick={() => void assign(shortcut, defaultBinding)}
              >
                <UndoIcon size={14} />
              </TooltipButton>
            )}
            <KeyRecorder
              label={t('settings.shortcutChange', { action: title })}
              platform={platform}
              binding={binding}
              isRecording={recording === name}
              disabled={saving !== undefined && saving !== name}
              onRecord={(wanted) => {
                // Starting on one row ends recording on another, as only one name is held.
                setRecording(wanted ? name : undefined);
                setProblem(undefined);
              }}
              onPress={(event) => press(shortcut, event)}
            />
          </SettingsRow>
        );
      })}
    </section>
  );
}
