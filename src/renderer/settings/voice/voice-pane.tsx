/*
 * Draws the settings for dictation: a model that can't be changed, a card that appears when the
 * microphone is denied, and a row that picks the microphone. That row joins two sources, the
 * devices asked for once when it is mounted and the choice stored in the app's settings. A stored
 * choice carries both a number and a name, and is looked up again among the present devices on
 * each render. When it isn't found, it stays in the menu as a disabled entry, so the user still
 * sees what was chosen.
 */
import { useEffect, useState } from 'react';
import { invoke, useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsMenuSelect, SettingsRow, useKeptValue } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { VoiceDevice } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';

type Microphone = NonNullable<AppSettings['voice']>;

const MODEL = 'sensevoice-small';
const SYSTEM_DEFAULT = '';

/** The input devices; null when they can't be told, and nothing before they were. */
function useDevices(): VoiceDevice[] | null | undefined {
  const [devices, setDevices] = useState<VoiceDevice[] | null>();
  useEffect(() => {
    // A failure becomes null instead of staying undefined: the row reports null as unavailable,
    // but says nothing while the answer is still awaited.
    invoke('voiceGetDevices').then(setDevices, () => setDevices(null));
  }, []);
  return devices;
}

/** The chosen device among those of now: it may have another number since, but not another name. */
function deviceIn(devices: readonly VoiceDevice[], { deviceId, label }: Microphone) {
  // The number counts only while the name agrees with it. With `2`/`Desk` stored, and `2` now
  // `Headset` while `Desk` is `5`, the result is `5`. A choice stored without a name goes by the
  // number alone, and of several devices with the same name the first one wins, unless the stored
  // number fits another of them.
  const numbered = devices.find((device) => device.deviceId === deviceId);
  if (label === undefined || numbered?.label === label) return numbered;
  return devices.find((device) => device.label === label);
}

function MicrophoneRow() {
  const { t } = useTranslator();
  const devices = useDevices();
  const stored = useAppStore((state) => state.settings?.voice) ?? {};
  // The settings are stored before the voice side is told to update. If storing fails, the second
  // call is not made, and a failure of either one rejects the save.
  const save = async (voice: Microphone) => {
    await useAppStore.getState().saveSettings({ voice });
    await invoke('voiceUpdateSettings');
  };
  const choice = useKeptValue(stored, save, () => t('asr.errors.settings'));
  const { deviceId, label } = choice.value;
  // Null is what choosing the default stores; undefined means that no device was ever stored.
  const isDefault = deviceId === undefined || deviceId === null;
  const known = devices ?? [];
  const chosen = isDefault ? undefined : deviceIn(known, choice.value);
  // While the devices are still loading, `known` is empty, so a stored device stands here under
  // its saved name and the select has something to show. `isMissing` waits for the answer, which
  // keeps the row from calling it unavailable too early.
  const missing = isDefault || chosen ? [] : [{ value: deviceId, label: label ?? deviceId }];
  const isMissing = devices !== undefined && (devices === null || missing.length > 0);
  const options = [
    { value: SYSTEM_DEFAULT, label: t('settings.voiceSystemDefault') },
    ...known.map((device) => ({ value: device.deviceId, label: device.label })),
    // The number of a missing device may have gone to another one.
    ...missing.map((device) => ({ ...device, value: `missing ${device.value}`, disabled: true })),
  ];
  // A value that belongs to no known device, as for the system default, is saved as null and
  // without a name. For a device the name is saved too, because `deviceIn` needs it to find the
  // device under a new number.
  const choose = (value: string) => {
    const device = known.find((one) => one.deviceId === value);
    void choice.change(
      device ? { deviceId: device.deviceId, label: device.label } : { deviceId: null },
    );
  };
  return (
    <SettingsRow
      titleKey="settings.voiceMicrophone"
      detail={isMissing && t('settings.voiceMicUnavailable')}
      problem={choice.problem}
    >
      <SettingsMenuSelect
        label={t('settings.voiceMicrophone')}
        value={chosen?.deviceId ?? (isDefault ? SYSTEM_DEFAULT : `missing ${deviceId}`)}
        options={options}
        busy={choice.isSaving}
        onChange={choose}
      />
    </SettingsRow>
  );
}

/** Shown where the system has been told to keep the microphone from the application. */
function DeniedCard() {
  const { t } = useTranslator();
  const [isDenied, setDenied] = useState(false);
  useEffect(() => {
    // Only the answer `denied` brings up the card; any other answer, or a check that fails, leaves
    // it hidden.
    invoke('voiceCheckPermission').then(
      (permission) => setDenied(permission === 'denied'),
      () => {},
    );
  }, []);
  if (!isDenied) return null;
  return (
    <SettingsCard title={t('settings.voiceMicDenied')}>
      <SettingsRow title={t('settings.voiceMicDeniedDesc')}>
        <Button size="sm" onClick={() => void invoke('voiceRequestPermission').catch(() => {})}>
          {t('settings.voiceOpenSystemSettings')}
        </Button>
      </SettingsRow>
    </SettingsCard>
  );
}

/** Dictation: who writes down what is said, and through which microphone it is heard. */
export function VoiceSettingsPane() {
  const { t } = useTranslator();
  return (
    <>
      <SettingsCard titleKey="asr.modelConfig">
        <SettingsRow titleKey="asr.model" description={t('asr.modelDescription')}>
          <SettingsMenuSelect
            label={t('asr.model')}
            value={MODEL}
            options={[{ value: MODEL, label: MODEL }]}
            onChange={() => {}}
            disabled
          />
        </SettingsRow>
        <SettingsRow titleKey="asr.platform" detail={t('asr.description')} />
      </SettingsCard>
      <DeniedCard />
      <SettingsCard titleKey="settings.voiceMicrophone" isTitleHidden>
        <MicrophoneRow />
      </SettingsCard>
    </>
  );
}
