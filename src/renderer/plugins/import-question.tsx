/*
 * Asks for consent before the user picks an agent extension; `importExtension` then closes the
 * dialog itself, also when the picking is cancelled.
 */
import { useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog } from '#renderer/kit';
import { importExtension } from './actions.ts';
import { closeDialog } from './page-state.ts';

/** Says what an agent extension may do, before the user picks one: nothing confines its code. */
export function ImportQuestion() {
  const { t } = useTranslator();
  // Cancel is disabled while `isBusy` is set. If the import request fails, the dialog stays open,
  // since `importExtension` closes it only after an answer.
  const { isBusy, run } = useTask();
  return (
    <Dialog
      title={t('plugins.importExtension')}
      initialFocus="dialog"
      busy={isBusy}
      onClose={closeDialog}
    >
      <p>{t('plugins.agentExtension.importConfirm')}</p>
      <footer className="dialog-actions plugins-modal-actions">
        <Button variant="ghost" disabled={isBusy} onClick={closeDialog}>
          {t('plugins.cancel')}
        </Button>
        <Button variant="primary" busy={isBusy} onClick={() => run(importExtension)}>
          {t('plugins.importExtension')}
        </Button>
      </footer>
    </Dialog>
  );
}
