/*
 * Renders the sheet in which a subagent is written or edited. The fields live in one draft: the
 * inputs send it partial changes, and a save turns it into an API input, creates or updates the
 * subagent, waits for the list and then closes the sheet. An empty id in the starting draft means
 * creation, which also brings up the row of templates. Switching between templates puts aside what
 * was written under the one that is left.
 */
import { useMemo, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  Checkbox,
  Disclosure,
  Field,
  Input,
  joinClassNames,
  Textarea,
  WarningIcon,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { MAX_SUBAGENT_DOCUMENT_BYTES, subagentSlug } from '#shared/documents';
import {
  BUILTIN_SUBAGENT_PRESETS,
  MAX_SUBAGENT_MAX_TOKENS,
  SUBAGENT_TOOL_NAMES,
  SUBAGENT_WRITE_TOOLS,
  type SubagentToolName,
} from '#shared/subagents';
import { ActiveField, DocumentField, DraftSheet, useDraft } from '../capabilities/draft-sheet.tsx';
import { saySuccess } from '../capabilities/use-capability-data.ts';
import { orphanModelPin, subagentModelChoices } from '../models/rules/pins.ts';
import { SubagentModelFields } from '../models/subagent-models.tsx';
import { SUBAGENT_PRESET_TEXT_KEYS, subagentDisplayName } from './presets.ts';
import {
  findSubagentPreset,
  presetFields,
  renamedSubagent,
  type SubagentDraft,
  subagentDraftFromRecord,
  subagentInputOf,
  subagentTemplate,
  validateSubagentDraft,
} from './subagent-draft.ts';

export interface SubagentEditorSheetProps {
  open: boolean;
  /**
   * Its id chooses the mode: empty creates a subagent, while any other id is read again and then
   * updated.
   */
  start: SubagentDraft;
  /** The template that it begins with; empty for none. */
  initialPresetId?: string;
  /** Shows it in the list before the sheet closes. */
  settle(): Promise<void>;
  /**
   * Also called at the end of a successful save, after settle.
   */
  onClose(): void;
}

/** Writes a new subagent, or edits one. */
export function SubagentEditorSheet(props: SubagentEditorSheetProps) {
  const { open, start, onClose } = props;
  const { t, language } = useTranslator();
  // Taken from the starting draft and not from the fields, so nothing typed into the sheet can
  // turn a creation into an update.
  const isNew = start.id === '';
  const [presetId, setPresetId] = useState(props.initialPresetId ?? '');
  // The advanced part starts folded for a new subagent and open for an existing one. After that it
  // follows the user.
  const [isAdvanced, setAdvanced] = useState(!isNew);
  const providers = useAppStore((state) => state.providers);
  const choices = useMemo(() => subagentModelChoices(providers), [providers]);
  const draft = useDraft<SubagentDraft>({
    start,
    problemOf: validateSubagentDraft,
    // A new subagent has nothing to read, so this gives undefined without a request. For an
    // existing one it fetches the record and its body, with an empty body where none came back.
    async read() {
      const { subagent, body = '' } = isNew ? {} : await api.readUserSubagent(start.id);
      return subagent && subagentDraftFromRecord(subagent, body);
    },
    // The order matters: a rejected create or update leaves this method at once, so neither the
    // success message nor onClose is reached and the user's text stays in the sheet.
    async save(fields) {
      const input = subagentInputOf(fields);
      if (isNew) await api.createUserSubagent(input);
      else await api.updateUserSubagent(fields.id, input);
      // Waits for the list, so that the saved subagent is in it by the time the sheet goes away.
      await props.settle();
      const { name } = input;
      saySuccess(isNew ? 'settings.subagentCreated' : 'settings.subagentSaved', { name });
      onClose();
    },
  });
  const { fields, change } = draft;
  // An existing id wins, so a rename doesn't alter the id in the hint. A new subagent previews the
  // id that its name leads to. With an empty slug the spread below adds nothing and the field has
  // no hint.
  const slug = fields.id || subagentSlug(fields.name);
  /** By template: what the user has made of it, for when they come back to it. */
  const written = useRef(new Map<string, Partial<SubagentDraft>>());
  // Swaps the text and tools for those of another template. Say the user types under the blank
  // template '', goes to template x and comes back: the first switch stores the typed fields under
  // '', the second stores those of x and finds the ones under '' again.
  const choosePreset = (id: string) => {
    if (id === presetId) return;
    const { name, description, tools, inheritTools, body } = fields;
    // Must happen before the change below, which overwrites these fields. Model, token limit and
    // the enabled state aren't put aside, so coming back to a template leaves them as they are at
    // that moment.
    written.current.set(presetId, { name, description, tools, inheritTools, body });
    setPresetId(id);
    // A template that was left before returns as the user left it. One that is chosen for the
    // first time has no stored entry and gives its preset fields.
    change(written.current.get(id) ?? presetFields(findSubagentPreset(id)));
  };
  // A draft counts as pristine only while it is new and both name and description are blank after
  // trimming. In the token field 0 stands for no limit of its own: it is shown as empty, so the
  // placeholder appears, and clearing the input gives Number('') and so 0 again.
  return (
    <DraftSheet
      open={open}
      title={isNew ? 'extensions.subagents.addTitle' : 'extensions.subagents.editTitle'}
      draft={draft}
      isPristine={isNew && !fields.name.trim() && !fields.description.trim()}
      onClose={onClose}
      aside={
        !isNew && (
          <Button
            variant="ghost"
            onClick={() => void api.revealSubagent({ id: fields.id }).catch(showErrorToast)}
          >
            {t('extensions.subagents.reveal')}
          </Button>
        )
      }
    >
      {isNew && <SubagentPresetPicker chosen={presetId} onChoose={choosePreset} />}
      <Field
        label={t('extensions.subagents.name')}
        {...(slug && { hint: t('extensions.subagents.slugHint', { id: slug }) })}
      >
        <Input
          placeholder={t('extensions.subagents.namePlaceholder')}
          value={fields.name}
          onChange={({ target }) => change(renamedSubagent(fields, target.value))}
        />
      </Field>
      <Field
        label={t('extensions.subagents.description')}
        hint={t('extensions.subagents.descriptionHint')}
      >
        <Textarea
          rows={2}
          spellCheck
          placeholder={t('extensions.subagents.descriptionPlaceholder')}
          value={fields.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <ToolsField fields={fields} change={change} />
      <DocumentField
        label={t('extensions.subagents.body')}
        hint={t('extensions.subagents.bodyHint')}
        placeholder={subagentTemplate('')}
        rows={11}
        maxBytes={MAX_SUBAGENT_DOCUMENT_BYTES}
        value={fields.body}
        onChange={(body) => change({ body })}
      />
      <Disclosure summary={t('settings.advanced')} open={isAdvanced} onToggle={setAdvanced}>
        <div className="subagent-advanced">
          <SubagentModelFields
            draft={fields}
            choices={choices}
            orphanPin={orphanModelPin(fields.model, choices)}
            onChange={change}
          />
          <Field
            label={t('extensions.subagents.maxTokens')}
            hint={t('extensions.subagents.maxTokensHint', {
              max: MAX_SUBAGENT_MAX_TOKENS.toLocaleString(language),
            })}
          >
            <Input
              type="number"
              min={1}
              max={MAX_SUBAGENT_MAX_TOKENS}
              placeholder={t('extensions.subagents.maxTokensDefault')}
              value={fields.maxTokens || ''}
              onChange={({ target }) => change({ maxTokens: Number(target.value) || 0 })}
            />
          </Field>
          <ActiveField
            level="global"
            hint={t('settings.subagentsOnlyGlobal')}
            name={fields.name || t('extensions.subagents.thisSubagent')}
            isOn={fields.enabled}
            onChange={(enabled) => change({ enabled })}
          />
        </div>
      </Disclosure>
    </DraftSheet>
  );
}

/** What a new subagent begins with. */
function SubagentPresetPicker(props: { chosen: string; onChoose(id: string): void }) {
  const { chosen, onChoose } = props;
  const { t } = useTranslator();
  const label = t('extensions.subagents.presetLabel');
  // The empty id at the end is the blank template. It is falsy, which is how the button below
  // picks its separate label.
  const presets = [...BUILTIN_SUBAGENT_PRESETS.map(({ id }) => id), ''];
  // An id without texts, such as that of the blank template, falls back to the blank description
  // in the hint.
  const description = SUBAGENT_PRESET_TEXT_KEYS[chosen]?.description;
  return (
    <Field label={label} hint={t(description ?? 'extensions.subagents.presetBlankDesc')}>
      <div className="market-categories subagent-presets">
        {presets.map((id) => (
          <button key={id} type="button" aria-pressed={id === chosen} onClick={() => onChoose(id)}>
            {id ? subagentDisplayName(id, t) : t('extensions.subagents.presetBlank')}
          </button>
        ))}
      </div>
    </Field>
  );
}

/**
 * Lets the user choose between inheriting tools and naming them. The two are stored apart:
 * switching to inheritance leaves the list of tools untouched, so the earlier choice is back when
 * it is switched off.
 */
function ToolsField(props: { fields: SubagentDraft; change(part: Partial<SubagentDraft>): void }) {
  const { tools, inheritTools } = props.fields;
  const { t } = useTranslator();
  // Looks at the named tools alone, so the warning sign stays while inheritance is on.
  const changesFiles = tools.some((tool) => SUBAGENT_WRITE_TOOLS.includes(tool));
  // Inheritance comes first, as the hint about it matters more than one on the named tools.
  // Without it, a single write tool is enough for the hint about changing files.
  const hint =
    (inheritTools && 'extensions.subagents.toolsInheritHint') ||
    (changesFiles ? 'extensions.subagents.mutatingHint' : 'extensions.subagents.toolsHint');
  // Builds the list anew from the known names instead of adding to the old one. That keeps the
  // fixed order and rules out duplicates: with the names a, b, c and the tools [c], granting a
  // gives [a, c]. A stored name that isn't among the known ones drops out at the first click.
  const grant = (tool: SubagentToolName, isGranted: boolean) =>
    props.change({
      tools: SUBAGENT_TOOL_NAMES.filter((one) => (one === tool ? isGranted : tools.includes(one))),
    });
  return (
    <Field label={t('extensions.subagents.tools')} hint={t(hint)}>
      <Checkbox
        label={t('extensions.subagents.toolsInherit')}
        checked={inheritTools}
        onChange={({ target }) => props.change({ inheritTools: target.checked })}
      />
      <div className="subagent-tools">
        {changesFiles && (
          <span
            className="subagent-warning"
            role="img"
            aria-label={t('extensions.subagents.mutatingHint')}
            title={t('extensions.subagents.mutatingHint')}
          >
            <WarningIcon size={15} />
          </span>
        )}
        {SUBAGENT_TOOL_NAMES.map((tool) => (
          <Checkbox
            key={tool}
            className={joinClassNames(tools.includes(tool) && 'is-on')}
            label={<code>{tool}</code>}
            checked={tools.includes(tool)}
            onChange={({ target }) => grant(tool, target.checked)}
          />
        ))}
      </div>
    </Field>
  );
}
