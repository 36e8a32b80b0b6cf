/*
 * Form fields for the models of a subagent: its main model, its thinking level and the models to
 * fall back on. Nothing chosen is stored here; the draft comes in through props, and each field
 * hands back only its own part through `onChange`. Models travel as pins, which are strings, and
 * the empty pin stands for the session's model. Before a pin is compared with the choices on
 * offer, it goes through `resolvePinToChoice`. One picker serves both for the main model and, with
 * an empty value, as the button that adds a fallback.
 */
import './subagent-models.css';
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Field,
  OrderedNames,
  SearchMenu,
  type SearchMenuItem,
  SelectButton,
  SettingsMenuSelect,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { type SessionThinkingLevel, SUBAGENT_THINKING_LEVELS } from '#shared/chat';
import { MODEL_ID_STYLE } from './model-search-menu.tsx';
import {
  groupModelChoices,
  resolvePinToChoice,
  type SubagentModelChoice,
  type SubagentModelGroup,
} from './rules/pins.ts';

export interface SubagentModelPickerProps {
  /** The pin that is chosen; empty for the session's model. */
  value: string;
  groups: readonly SubagentModelGroup[];
  /** A stored pin to a model that is not on offer now: it can stay as it is. */
  orphanPin?: string | undefined;
  disabled?: boolean;
  /** The button's text while nothing is chosen. */
  emptyLabel?: string;
  label?: string;
  /**
   * True unless set. False takes out the entry with the empty key, for places where the session's
   * model is no answer.
   */
  allowInherit?: boolean;
  onChange(value: string): void;
}

/** Pins something to a model. */
export function SubagentModelPicker(props: SubagentModelPickerProps) {
  const { value, groups, orphanPin, disabled, allowInherit = true, onChange } = props;
  const { t } = useTranslator();
  const { emptyLabel = '', label = t('extensions.subagents.model') } = props;
  const [isOpen, setOpen] = useState(false);
  const style = MODEL_ID_STYLE;
  // The order here is the order handed to the menu: the session's model, then the choices under
  // their provider's name, then the orphan pin without a group. Keys are what `onChange` reports,
  // so the first entry's empty key is the empty pin itself.
  const items: SearchMenuItem[] = [
    ...(allowInherit ? [{ key: '', label: t('extensions.subagents.modelInherit') }] : []),
    ...groups.flatMap(({ providerName: group, choices }) =>
      choices.map((choice) => ({ key: choice.value, group, label: choice.modelId, style })),
    ),
    ...(orphanPin ? [{ key: orphanPin, label: orphanPin, style }] : []),
  ];
  // With `allowInherit`, an empty value finds the first entry, and its label is shown. Without it
  // nothing matches, and the button shows `emptyLabel`. A pin that is not among the items is shown
  // as its own text, so it stays visible.
  const current = items.find(({ key }) => key === value);
  return (
    <SearchMenu
      label={label}
      searchLabel={t('extensions.subagents.modelSearch')}
      emptyText={t('extensions.subagents.modelNoMatches')}
      align="start"
      matchAnchorWidth
      items={items}
      current={value}
      open={isOpen}
      onToggle={setOpen}
      onPick={(key) => {
        // The open state belongs to this component, so a pick has to close the menu here.
        setOpen(false);
        onChange(key);
      }}
      trigger={(ref, toggle) => (
        <SelectButton
          ref={ref}
          label={label}
          value={current?.label ?? (value || emptyLabel)}
          isOpen={isOpen}
          opens="dialog"
          disabled={disabled}
          onClick={toggle}
        />
      )}
    />
  );
}

export interface SubagentFallbackModelsProps {
  /** The model before all of them. */
  primary: string;
  /** The pins, in the order in which they are tried. */
  values: readonly string[];
  /**
   * All models on offer; those already in use are taken out below.
   */
  choices: readonly SubagentModelChoice[];
  onChange(values: string[]): void;
}

/** Models that take over when the first one fails. */
export function SubagentFallbackModels(props: SubagentFallbackModelsProps) {
  const { primary, values, choices, onChange } = props;
  const { t } = useTranslator();
  // The main model counts as taken too, so it can't be its own fallback. With "a" as primary,
  // ["b"] as values and the choices "a", "b" and "c", where each pin resolves to itself, only "c"
  // is left to add. Once nothing is left, the picker below is disabled.
  const taken = [primary, ...values].map((pin) => resolvePinToChoice(pin, choices));
  const left = choices.filter(({ value }) => !taken.includes(value));
  return (
    <Field
      label={t('extensions.subagents.fallbackModels')}
      hint={t('extensions.subagents.fallbackModelsHint')}
    >
      <OrderedNames
        className="fallback-models"
        names={values}
        textOf={{
          // `OrderedNames` gets the raw pins as names, so these labels speak of a model by its
          // pin.
          up: (model) => t('extensions.subagents.fallbackMoveUp', { model }),
          down: (model) => t('extensions.subagents.fallbackMoveDown', { model }),
          remove: (model) => t('extensions.subagents.fallbackRemove', { model }),
        }}
        onChange={onChange}
      />
      <SubagentModelPicker
        value=""
        label={t('extensions.subagents.fallbackAdd')}
        emptyLabel={t('extensions.subagents.fallbackAdd')}
        allowInherit={false}
        groups={groupModelChoices(left)}
        disabled={left.length === 0}
        onChange={(value) => onChange([...values, value])}
      />
    </Field>
  );
}

/** The part of a subagent that says which models do its work. */
export interface SubagentModelDraft {
  /** A pin; empty for the session's model. */
  model: string;
  /** Empty for the session's level. */
  thinkingLevel: SessionThinkingLevel | '';
  /**
   * Tried in this order; a newly added one goes to the end.
   */
  fallbackModels: string[];
}

export interface SubagentModelFieldsProps {
  draft: SubagentModelDraft;
  /**
   * Gets only the fields that changed, so the owner of the draft has to merge them into it.
   */
  onChange(change: Partial<SubagentModelDraft>): void;
  choices: readonly SubagentModelChoice[];
  orphanPin: string | undefined;
}

/** The part of a subagent's form that is about models. */
export function SubagentModelFields(props: SubagentModelFieldsProps) {
  const { draft, onChange, choices, orphanPin } = props;
  const { t } = useTranslator();
  // Without any choice, the picker gives way to a button that leads to the "agent" tab of the
  // settings. The other two fields stay, though no fallback can be added then.
  const hasChoices = choices.length > 0;
  // "omit" has an entry of its own below with a translated label. Left in here, it would be listed
  // twice, as the other levels are shown by their bare names.
  const levels = SUBAGENT_THINKING_LEVELS.filter((level) => level !== 'omit');
  return (
    <>
      <Field
        label={t('extensions.subagents.model')}
        hint={t(
          hasChoices ? 'extensions.subagents.modelHint' : 'extensions.subagents.modelPickEmpty',
        )}
      >
        {hasChoices ? (
          <SubagentModelPicker
            value={resolvePinToChoice(draft.model, choices)}
            groups={groupModelChoices(choices)}
            orphanPin={orphanPin}
            onChange={(model) => onChange({ model })}
          />
        ) : (
          <Button size="sm" onClick={() => useAppStore.getState().setSettingsTab('agent')}>
            {t('extensions.subagents.modelPickEmptyAction')}
          </Button>
        )}
      </Field>
      <Field
        label={t('extensions.subagents.thinking')}
        hint={t('extensions.subagents.thinkingHint')}
      >
        <SettingsMenuSelect
          fullWidth
          label={t('extensions.subagents.thinking')}
          value={draft.thinkingLevel}
          options={[
            { value: '', label: t('extensions.subagents.thinkingInherit') },
            { value: 'omit', label: t('extensions.subagents.thinkingOmit') },
            ...levels.map((level) => ({ value: level, label: level })),
          ]}
          onChange={(thinkingLevel) => onChange({ thinkingLevel })}
        />
      </Field>
      <SubagentFallbackModels
        primary={draft.model}
        values={draft.fallbackModels}
        choices={choices}
        onChange={(fallbackModels) => onChange({ fallbackModels })}
      />
    </>
  );
}
