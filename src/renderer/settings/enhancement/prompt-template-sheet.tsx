/*
 * Lets the user edit the template in a side sheet and saves it to the settings. The text lives in
 * local state until it is saved, and the checks run anew on each render to decide which problem is
 * shown and whether saving is possible. A successful save closes the sheet; a failed one keeps it
 * open with the text intact.
 */
import './prompt-template-sheet.css';
import { useId, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Field, FieldError, SideSheet, Textarea } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import {
  PROMPT_ENHANCEMENT_DEFAULT_USER_TEMPLATE as BUILT_IN,
  isValidPromptEnhancementUserTemplate,
  PROMPT_ENHANCEMENT_DRAFT_VARIABLE,
} from '#shared/prompts';
import type { AppSettings } from '#shared/settings';

/** The longest template, in characters as one reads them. */
const PROMPT_ENHANCEMENT_TEMPLATE_MAX_CHARS = 8000;

/** The words in which a model is asked to improve a draft. */
export function PromptTemplateSheet(props: { settings: AppSettings; onClose(): void }) {
  const { settings, onClose } = props;
  const { t } = useTranslator();
  const errorId = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  // An empty stored template shows the built-in one. The state has no setter, so `canSave` keeps
  // comparing with the text the sheet opened with, even if the settings change meanwhile.
  const [initial] = useState(settings.promptEnhancementUserTemplate || BUILT_IN);
  const [template, setTemplate] = useState(initial);
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  // Blank text is not reported as lacking the variable, and may be saved: that turns the custom
  // template off.
  const isBlank = template.trim() === '';
  const isMissing = !isBlank && !isValidPromptEnhancementUserTemplate(template);
  // Spreading counts code points, so a character that takes two UTF-16 units counts once, where
  // `length` would say 2.
  const isTooLong = [...template].length > PROMPT_ENHANCEMENT_TEMPLATE_MAX_CHARS;
  // One problem is shown at a time, and the first that applies wins. A failed save comes last, as
  // the other two can be mended in the text.
  const problem =
    (isMissing && 'settings.promptEnhancementMissingDraftVariable') ||
    (isTooLong && 'settings.promptEnhancementTooLong') ||
    (hasFailed && 'settings.promptEnhancementSaveError');
  const canSave = template !== initial && !isSaving && !isMissing && !isTooLong;

  const save = async () => {
    // The built-in template is stored as an empty one, so that later versions can improve it.
    const own = template === BUILT_IN ? '' : template;
    setSaving(true);
    setFailed(false);
    try {
      // The flag is derived from the text in the same save, so an empty or blank template is never
      // stored as an active one.
      await useAppStore.getState().saveSettings({
        promptEnhancementUserTemplate: own,
        promptEnhancementCustomTemplate: own.trim() !== '',
      });
      // `isSaving` stays true here, which keeps the button disabled until the parent has removed
      // the sheet.
      onClose();
    } catch {
      setFailed(true);
      setSaving(false);
    }
  };
  /** Insert the way typing does, so that it can be undone. */
  const insertDraft = () => {
    // Clicking the button may have taken the focus, and `execCommand` writes into the focused
    // field. The variable replaces the selection there, and the input event it raises reaches
    // `onChange`, which keeps `template` in step.
    field.current?.focus();
    document.execCommand('insertText', false, PROMPT_ENHANCEMENT_DRAFT_VARIABLE);
  };
  return (
    <SideSheet
      title={t('settings.promptEnhancementTitle')}
      description={t('settings.promptEnhancementDesc')}
      busy={isSaving}
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" onClick={insertDraft}>
            {t('settings.promptEnhancementInsertDraft')}
          </Button>
          <Button variant="ghost" onClick={() => setTemplate(BUILT_IN)}>
            {t('settings.promptEnhancementRestore')}
          </Button>
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="primary" disabled={!canSave} onClick={() => void save()}>
            {t(isSaving ? 'common.saving' : 'common.save')}
          </Button>
        </>
      }
    >
      <Field
        label={t('settings.promptEnhancementUserTemplate')}
        hint={t('settings.promptEnhancementUserTemplateDesc')}
      >
        <Textarea
          ref={field}
          className="prompt-template"
          rows={10}
          value={template}
          aria-invalid={isMissing || isTooLong}
          aria-describedby={problem ? errorId : undefined}
          onChange={(event) => setTemplate(event.target.value)}
        />
      </Field>
      {problem && <FieldError id={errorId}>{t(problem)}</FieldError>}
    </SideSheet>
  );
}
