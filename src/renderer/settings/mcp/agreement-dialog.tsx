/*
 * Shows the program line or address of a server and asks the user to allow it. The transport
 * decides which of two hints explains the target. Agreeing runs the caller's `onAgree`, which does
 * the actual enabling, and then closes the dialog; cancelling just closes it.
 */
import { useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, usePressGuard } from '#renderer/kit';
import { targetLine } from '#shared/catalogues';
import type { McpServerRecord } from '#shared/host';
import { legibleName } from '#shared/legible';
import { cutText } from '#shared/values';

/** A stranger's name leaves room for what is asked. */
const MAX_NAME = 60;

/** Asks before a server of a project is used for the first time, or after it has changed. */
export function AgreementDialog(props: {
  server: McpServerRecord;
  onAgree(): Promise<unknown>;
  onClose(): void;
}) {
  const { server, onAgree, onClose } = props;
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  const guard = usePressGuard(server);
  const agree = async () => {
    // `run` is awaited before closing, so the dialog stays up with its buttons disabled while the
    // agreement is being carried out.
    await run(onAgree);
    onClose();
  };
  return (
    <Dialog
      title={
        <bdi>
          {t('extensions.mcp.allowTitle', { name: cutText(legibleName(server.label), MAX_NAME) })}
        </bdi>
      }
      description={t(
        server.transport === 'stdio'
          ? 'extensions.mcp.allowProgramHint'
          : 'extensions.mcp.allowAddressHint',
      )}
      className="agreement-dialog"
      initialFocus="dialog"
      busy={isBusy}
      onClose={onClose}
    >
      <pre className="market-target">{targetLine(server)}</pre>
      <div {...guard}>
        <DialogActions>
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="primary" busy={isBusy} onClick={agree}>
            {t('extensions.mcp.allow')}
          </Button>
        </DialogActions>
      </div>
    </Dialog>
  );
}
