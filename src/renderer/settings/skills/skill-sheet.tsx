/*
 * Edits one skill in a sheet, or starts a new one; an empty id in the starting draft decides
 * which. The draft hook holds the fields, reads the stored document, checks the draft and saves
 * it, and the inputs only hand it partial changes. Typing in the name may change the body as well,
 * as long as that is still the untouched template.
 */
import { useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Field, Input, Textarea } from '#renderer/kit';
import { MAX_SKILL_DOCUMENT_BYTES } from '#shared/catalogues';
import { skillSlug } from '#shared/documents';
import type { Place } from '#shared/projects';
import { ActiveField, DocumentField, DraftSheet, useDraft } from '../capabilities/draft-sheet.tsx';
import { scopeIn } from '../capabilities/levels.ts';
import { saySuccess } from '../capabilities/use-capability-data.ts';
import {
  renamedSkill,
  type SkillDraft,
  skillDraftFromRecord,
  skillTemplate,
  validateSkillDraft,
} from './skill-draft.ts';

/**
 * The parent decides what is edited and where it belongs; the sheet reports back through settle
 * and onClose.
 */
export interface SkillEditorSheetProps {
  open: boolean;
  /**
   * What the fields show at first. For a stored skill, its id is also what the document is read
   * by.
   */
  start: SkillDraft;
  place: Place;
  projectName: string | undefined;
  /** Shows it in the list before the sheet closes. */
  settle(): Promise<void>;
  onClose(): void;
}

/** Writes a new skill, or edits one. */
export function SkillEditorSheet(props: SkillEditorSheetProps) {
  const { open, start, place, projectName, onClose } = props;
  const { t } = useTranslator();
  // Taken from the starting draft and not from the fields, so it holds for as long as this start
  // is given.
  const isNew = start.id === '';
  const draft = useDraft<SkillDraft>({
    start,
    problemOf: validateSkillDraft,
    // Gives the stored state as a draft. A new skill has nothing to read, so the empty object
    // leaves skill undefined and no draft comes back.
    async read() {
      const { skill, body = '' } = isNew ? {} : await api.readUserSkill(start.id, place);
      return skill && skillDraftFromRecord(skill, body);
    },
    // The id is split off because creating sends none and updating passes it on its own.
    async save({ id, ...fields }) {
      // Only name and description are trimmed; the body goes out as written, since its white space
      // belongs to the document.
      const name = fields.name.trim();
      const skill = { ...fields, name, description: fields.description.trim(), ...place };
      // Creating also needs a scope, which is worked out from the place.
      if (isNew) await api.createUserSkill({ ...skill, scope: scopeIn(place) });
      else await api.updateUserSkill(id, skill);
      // The order matters: the list is settled first, then success is told, then the sheet closes.
      // If saving or settling throws, the steps after it do not run, and the sheet stays open with
      // what was typed.
      await props.settle();
      saySuccess(isNew ? 'settings.skillCreated' : 'settings.skillSaved', { name });
      onClose();
    },
  });
  const { id, name, description, body, enabled } = draft.fields;
  // Kept from the first render, so the switch below goes on calling a stored skill by its old name
  // while a new one is typed. A new skill has no first name, and the switch follows the field.
  const [firstName] = useState(isNew ? undefined : start.name);
  // A stored skill keeps its id however it is renamed. A new one shows the id its name would give;
  // a name such as '潮汐' gives none, and the hint asks for another name instead.
  const slug = id || skillSlug(name);
  const isOfProject = place.level === 'project';
  return (
    <DraftSheet
      open={open}
      title={isNew ? 'extensions.skills.addTitle' : 'extensions.skills.editTitle'}
      hint={t('extensions.skills.sheetSubtitle')}
      draft={draft}
      isPristine={isNew && !name.trim() && !description.trim()}
      onClose={onClose}
      aside={
        isNew ? (
          <span className="draft-note">{t('extensions.skills.sheetNote')}</span>
        ) : (
          <Button
            variant="ghost"
            onClick={() => void api.revealUserSkill(id, place).catch(showErrorToast)}
          >
            {t('extensions.skills.reveal')}
          </Button>
        )
      }
    >
      <Field
        label={t('extensions.skills.name')}
        hint={
          slug ? t('extensions.skills.slugHint', { id: slug }) : t('extensions.skills.nameHint')
        }
      >
        <Input
          placeholder={t('extensions.skills.namePlaceholder')}
          value={name}
          onChange={({ target }) => draft.change(renamedSkill(draft.fields, target.value))}
        />
      </Field>
      <Field
        label={t('extensions.skills.description')}
        hint={t('extensions.skills.descriptionHint')}
      >
        <Textarea
          rows={2}
          spellCheck
          placeholder={t('extensions.skills.descriptionPlaceholder')}
          value={description}
          onChange={({ target }) => draft.change({ description: target.value })}
        />
      </Field>
      <DocumentField
        label={t('extensions.skills.body')}
        hint={t('extensions.skills.bodyHint')}
        placeholder={skillTemplate('')}
        rows={14}
        maxBytes={MAX_SKILL_DOCUMENT_BYTES}
        value={body}
        onChange={(next) => draft.change({ body: next })}
      />
      <ActiveField
        level={place.level}
        projectName={projectName}
        hint={t(
          isOfProject ? 'settings.projectScopeDescription' : 'settings.globalScopeDescription',
        )}
        name={firstName ?? name}
        isOn={enabled}
        onChange={(next) => draft.change({ enabled: next })}
      />
    </DraftSheet>
  );
}
