/*
 * Offers a fixed list of templates as radio buttons and creates a plugin from the chosen one. The
 * choice is local state, and the primary button passes it to createFromTemplate through useTask.
 * While that runs, isBusy disables the choices and Cancel and marks the dialog as busy.
 */
import { useState } from 'react';
import { useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, CheckIcon, Dialog } from '#renderer/kit';
import type { PluginTemplateName } from '#shared/ipc';
import { createFromTemplate } from './actions.ts';
import { closeDialog } from './page-state.ts';

/**
 * The order here is the order on screen, and the first entry is chosen at the start. The names
 * stay literal types that are checked against PluginTemplateName. A new entry also needs texts
 * under plugins.templateName and plugins.templateBody.
 */
const PLUGIN_TEMPLATES = [
  'panel-basic',
  'agent-tool-basic',
  'skill-pack',
  'full-demo',
] as const satisfies PluginTemplateName[];

/** Offers the templates that a new plugin can begin with. */
export function TemplatePicker() {
  const { t } = useTranslator();
  // Without the type argument the state would accept only 'panel-basic', the literal type of the
  // first entry.
  const [chosen, setChosen] = useState<PluginTemplateName>(PLUGIN_TEMPLATES[0]);
  const { isBusy, run } = useTask();
  return (
    <Dialog
      title={t('plugins.newFromTemplateTitle')}
      className="plugin-dialog is-review"
      busy={isBusy}
      staysOpen
      onClose={closeDialog}
    >
      <fieldset className="plugin-templates" disabled={isBusy}>
        <legend className="sr-only">{t('plugins.newFromTemplateTitle')}</legend>
        {PLUGIN_TEMPLATES.map((template) => (
          <label key={template}>
            <input
              type="radio"
              className="sr-only"
              name="plugin-template"
              checked={template === chosen}
              onChange={() => setChosen(template)}
            />
            {template === chosen && <CheckIcon size={15} />}
            <b>{t(`plugins.templateName.${template}`)}</b>
            <span>{t(`plugins.templateBody.${template}`)}</span>
          </label>
        ))}
      </fieldset>
      <footer className="dialog-actions plugins-modal-actions">
        <Button variant="ghost" data-action="cancel" disabled={isBusy} onClick={closeDialog}>
          {t('plugins.cancel')}
        </Button>
        <Button
          variant="primary"
          busy={isBusy}
          onClick={() => run(() => createFromTemplate(chosen))}
        >
          {t(isBusy ? 'plugins.newFromTemplateCreating' : 'plugins.newFromTemplateCreate')}
        </Button>
      </footer>
    </Dialog>
  );
}
