/*
 * Draws the form for one chosen model: its alias, token limits, thinking levels and capabilities.
 * The binding belongs to the caller. A control makes a changed copy of it and passes that to
 * onChange, and the form shows the result once the caller renders again. Where the binding leaves
 * something open, facts from info fill in what is shown. The one piece of state here is the text
 * in a limit field while someone types in it.
 */
import { type ReactNode, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Checkbox, HelpIcon, Input, SettingsMenuSelect } from '#renderer/kit';
import { type SessionThinkingLevel, THINKING_LEVELS } from '#shared/chat';
import {
  catalogThinkingLevels,
  type ModelBinding,
  type ModelInfo,
  modelHasCapability,
  pickThinkingLevel,
  sortThinkingLevels,
  supportsHostedWebSearch,
  TESSARY_BASE_URL,
  thinkingLevelChoices,
} from '#shared/models';
import type { TextKey } from '#shared/texts';
import { countedLimits, withLimit, withThinkingLevel } from '../rules/selection.ts';

/**
 * Counted in code points, not in the UTF-16 units of a string's length.
 */
const MODEL_ALIAS_MAX = 60;

/**
 * The names are decimal thousands: 128k is 128,000 and not 131,072. A chip looks pressed only when
 * the number is exactly equal, so a model with 131,072 shows no pressed chip, just the number in
 * the field.
 */
const CONTEXT_WINDOW_PRESETS = {
  '128k': 128_000,
  '256k': 256_000,
  '312k': 312_000,
  '500k': 500_000,
  '1M': 1_000_000,
};

const MAX_OUTPUT_PRESETS = {
  '4k': 4000,
  '8k': 8000,
  '16k': 16_000,
  '32k': 32_000,
  '128k': 128_000,
};

export interface ModelSettingsProps {
  /** The element id. */
  id: string;
  binding: ModelBinding;
  /** Facts about the model from the lists of models. */
  info: ModelInfo | undefined;
  /**
   * Gets a complete binding that replaces the old one, so fields that a control doesn't touch must
   * be carried over.
   */
  onChange(binding: ModelBinding): void;
  apiStyle: string;
  /**
   * Whether the model makes images is not part of the binding, so it has a callback of its own.
   */
  isImageModel: boolean;
  onImageModel(isOn: boolean): void;
  busy: boolean;
}

/** How one model of a provider is used. */
export function ModelSettings(props: ModelSettingsProps) {
  const { id, binding, info, onChange, busy } = props;
  const { t } = useTranslator();
  const { thinkingLevels = [], contextWindowSource } = binding;
  // The hint about the catalogue appears only if the lists really know a window, and the user has
  // not set one. A window of 0 counts as unknown.
  const isPublished = contextWindowSource !== 'user' && Boolean(info?.contextWindow);
  // May hold no number for a limit; the field is then empty and no chip is pressed.
  const limits = countedLimits(binding, info);
  const levels = sortThinkingLevels(thinkingLevels);
  // With fewer than two choices there is nothing to decide, and the setting for the default level
  // is left out.
  const choices = thinkingLevelChoices(levels);
  return (
    <fieldset id={id} className="model-settings" disabled={busy}>
      <Setting name="settings.modelAlias" help="settings.modelAliasHint">
        <Input
          aria-label={t('settings.modelAlias')}
          placeholder={t('settings.modelAliasPlaceholder')}
          value={binding.alias ?? ''}
          onChange={({ target }) => {
            // Spreading the string splits it by code points, so the cut can't leave half of a
            // surrogate pair: a simple emoji counts as one of the 60, though its length is 2.
            const alias = [...target.value].slice(0, MODEL_ALIAS_MAX).join('');
            onChange({ ...binding, alias });
          }}
        />
      </Setting>
      <Setting
        name="settings.contextWindow"
        help={isPublished ? 'settings.contextWindowCatalogHint' : undefined}
      >
        <Limit
          label={t('settings.contextWindow')}
          presets={CONTEXT_WINDOW_PRESETS}
          value={limits.contextWindow}
          onChange={(count) => onChange(withLimit(binding, 'contextWindow', count, info))}
        />
      </Setting>
      <Setting name="settings.maxOutput">
        <Limit
          label={t('settings.maxOutput')}
          presets={MAX_OUTPUT_PRESETS}
          value={limits.maxTokens}
          onChange={(count) => onChange(withLimit(binding, 'maxTokens', count, info))}
        />
      </Setting>
      <Setting
        name="settings.supportedThinkingLevels"
        help={
          catalogThinkingLevels(info).length === 0
            ? 'settings.thinkingManualOverrideHint'
            : undefined
        }
      >
        {THINKING_LEVELS.map((level) => (
          <PressChip
            key={level}
            isPressed={levels.includes(level)}
            onPress={() => onChange(withThinkingLevel(binding, level))}
          >
            {level}
          </PressChip>
        ))}
      </Setting>
      {choices.length > 1 && (
        <Setting name="settings.defaultThinkingLevel">
          <SettingsMenuSelect<SessionThinkingLevel>
            align="start"
            label={t('settings.defaultThinkingLevel')}
            value={pickThinkingLevel(binding.defaultThinkingLevel, levels) ?? 'off'}
            options={choices.map((level) => ({ value: level, label: level }))}
            onChange={(defaultThinkingLevel) => onChange({ ...binding, defaultThinkingLevel })}
          />
        </Setting>
      )}
      <Setting name="settings.modelCapabilities">
        <Capabilities {...props} />
      </Setting>
    </fieldset>
  );
}

/**
 * The name serves twice, as visible text and as the label of the group, so that a screen reader
 * can tell which setting the chips or fields inside belong to.
 */
function Setting(props: { name: TextKey; help?: TextKey | undefined; children: ReactNode }) {
  const { name, help, children } = props;
  const { t } = useTranslator();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own
    <div className="model-setting" role="group" aria-label={t(name)}>
      <span className="model-setting-name">
        {t(name)}
        {help && <HelpIcon label={t(help)} />}
      </span>
      <div className="model-setting-control">{children}</div>
    </div>
  );
}

/**
 * Serves two patterns: thinking levels, where several chips can be pressed at once and a press
 * switches one, and presets, where a press sets a number and the chip follows the value.
 */
function PressChip(props: { isPressed: boolean; onPress(): void; children: string }) {
  const { isPressed, onPress, children } = props;
  return (
    <button type="button" className="press-chip" aria-pressed={isPressed} onClick={onPress}>
      {children}
    </button>
  );
}

interface LimitProps {
  label: string;
  /**
   * From the text on a chip to the number of tokens that it sets.
   */
  presets: Record<string, number>;
  value: number | undefined;
  /** Called with nothing for the value that lists know of the model. */
  onChange(count: number | undefined): void;
}

/** A number of tokens. Emptied, the field takes back what is known as soon as it is left. */
function Limit({ label, presets, value, onChange }: LimitProps) {
  // The text while the field is being edited; undefined means that value is shown. Without it,
  // emptying the field would call onChange with nothing, value could fall back to the known
  // number, and that number would jump into the field under the user's cursor.
  const [typed, setTyped] = useState<string>();
  return (
    <>
      {Object.entries(presets).map(([name, count]) => (
        <PressChip key={name} isPressed={value === count} onPress={() => onChange(count)}>
          {name}
        </PressChip>
      ))}
      <Input
        className="model-limit tabular"
        inputMode="numeric"
        aria-label={label}
        value={typed ?? value ?? ''}
        onChange={({ target }) => {
          // Drops all but digits, so a pasted "200,000" becomes 200000. Nine digits at most keep
          // the number below a billion.
          const digits = target.value.replace(/\D/g, '').slice(0, 9);
          setTyped(digits);
          // An empty field and a plain 0 both give 0 here and go out as undefined, so a limit of
          // zero can't be set.
          onChange(Number(digits) || undefined);
        }}
        onBlur={() => setTyped(undefined)}
      />
    </>
  );
}

/** The binding with something that is true or not there at all. */
function withFlag(
  binding: ModelBinding,
  flag: 'availableForSubagents' | 'nativeWebSearch',
  isOn: boolean,
): ModelBinding {
  // The flag is taken out first and put back only when it is on. Switching it on and off again
  // therefore leaves a binding without the field, not one that holds false.
  const { [flag]: _, ...others } = binding;
  return isOn ? { ...others, [flag]: true } : others;
}

function Capabilities(props: ModelSettingsProps) {
  const { binding, info, onChange, apiStyle, isImageModel } = props;
  const { t } = useTranslator();
  // Without facts about the model, nothing is assumed and the box starts unticked. This is only
  // the fallback: a stored false for images or documents wins over a catalogue that says yes,
  // because ?? passes over undefined and null alone.
  const has = (capability: 'vision' | 'pdf') =>
    info !== undefined && modelHasCapability(info, capability);
  // The address is a constant, so within this form the answer changes only with apiStyle. It
  // decides both whether the box can be used and which help text stands beside it.
  const canSearch = supportsHostedWebSearch(apiStyle, TESSARY_BASE_URL);
  return (
    <>
      <Checkbox
        label={t('settings.imageInput')}
        checked={binding.supportsImages ?? has('vision')}
        onChange={({ target }) => onChange({ ...binding, supportsImages: target.checked })}
      />
      <Checkbox
        label={t('settings.documentInput')}
        checked={binding.supportsDocuments ?? has('pdf')}
        onChange={({ target }) => onChange({ ...binding, supportsDocuments: target.checked })}
      />
      <Checkbox
        label={t(isImageModel ? 'settings.imageModelSelected' : 'settings.setImageModel')}
        checked={isImageModel}
        onChange={({ target }) => props.onImageModel(target.checked)}
      />
      <span className="model-capability">
        <Checkbox
          label={t('settings.availableForSubagents')}
          checked={binding.availableForSubagents === true}
          onChange={({ target }) =>
            onChange(withFlag(binding, 'availableForSubagents', target.checked))
          }
        />
        <HelpIcon label={t('settings.availableForSubagentsHint')} />
      </span>
      <span className="model-capability">
        <Checkbox
          label={t('settings.nativeWebSearch')}
          checked={binding.nativeWebSearch === true}
          disabled={!canSearch}
          onChange={({ target }) => onChange(withFlag(binding, 'nativeWebSearch', target.checked))}
        />
        <HelpIcon
          label={t(
            canSearch ? 'settings.nativeWebSearchHint' : 'settings.nativeWebSearchUnsupported',
          )}
        />
      </span>
    </>
  );
}
