/*
 * Shows the text of a proposal above a row with its title and the decision buttons. Rejecting,
 * approving with the main button and picking a menu entry all end in `resolve`, which remembers an
 * approval's mode, sets the busy flag and awaits the store's `resolvePlan`. The artifact's path is
 * the label of the switch that folds the text away; pressing it opens no file.
 */
import './plan-bar.css';
import { useState } from 'react';
import { showError } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, ChevronDownIcon, Menu, MenuItem, PlanIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { Markdown } from '#renderer/transcript';
import { PERMISSION_MODES, type PermissionMode, type PlanProposal } from '#shared/chat';
import { loadPlanApprovalMode, savePlanApprovalMode } from '../labels.ts';

/** By mode: what the button says, and the item of its menu. */
const APPROVAL_TEXTS = {
  ask: ['approveAsk', 'ask'],
  'accept-edits': ['approveAcceptEdits', 'acceptEdits'],
  auto: ['approveAuto', 'auto'],
} as const;

/** A plan or goal that waits for the user's decision, with its text. */
export function PlanBar({ proposal }: { proposal: PlanProposal }) {
  const { t } = useTranslator();
  const [mode, setMode] = useState(loadPlanApprovalMode);
  // One flag for both decisions. While it is false, `aria-busy` gets undefined, which leaves the
  // attribute out of the markup.
  const [isBusy, setBusy] = useState(false);
  // Starts open, so the text is there to read before a decision. Folding takes the Markdown out of
  // the tree, and opening renders it anew from `plan`.
  const [isOpen, setOpen] = useState(true);
  const { id: proposalId, sessionId, turnId, toolCallId, version, kind, artifact, plan } = proposal;

  const resolve = async (action: 'approve' | 'reject', targetPermissionMode?: PermissionMode) => {
    // Both ways to approve pass a mode: the main button the current one, an entry its own. The
    // state changes this bar's button, the saved value is for bars that mount later and start from
    // `loadPlanApprovalMode`.
    if (targetPermissionMode) {
      setMode(targetPermissionMode);
      savePlanApprovalMode(targetPermissionMode);
    }
    setBusy(true);
    // Approving with 'auto' gives the store these six fields and `targetPermissionMode: 'auto'`; a
    // rejection gives it the six alone.
    const decision = { proposalId, sessionId, turnId, toolCallId, version, action };
    try {
      await useAppStore
        .getState()
        .resolvePlan({ ...decision, ...(targetPermissionMode && { targetPermissionMode }) });
    } catch (error) {
      showError(error);
      // Only an error ends the busy state, so the user can try again. After a success the bar
      // stays busy for as long as it stands.
      setBusy(false);
    }
  };

  return (
    <section
      className="plan-approval"
      aria-label={t(`${kind}.approvalRegion`)}
      aria-busy={isBusy || undefined}
    >
      <p role="status" className="sr-only">
        {t(`${kind}.readyAnnouncement`)}
      </p>
      {isOpen && (
        <div className="plan-document">
          <Markdown source={plan} />
        </div>
      )}
      <div className="plan-approval-bar">
        <PlanIcon />
        <div className="plan-approval-title">
          <strong className="truncate">{proposal.title.trim() || t(`${kind}.untitled`)}</strong>
          <button
            type="button"
            className="plan-approval-artifact truncate"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            {artifact.relativePath}
          </button>
        </div>
        <Button variant="ghost" disabled={isBusy} onClick={() => resolve('reject')}>
          {t(`${kind}.reject`)}
        </Button>
        <span className="plan-approval-split">
          <Button variant="primary" busy={isBusy} onClick={() => resolve('approve', mode)}>
            {t(isBusy ? `${kind}.approving` : `${kind}.${APPROVAL_TEXTS[mode][0]}`)}
          </Button>
          <Menu
            label={t(`${kind}.chooseApprovalMode`)}
            align="end"
            side="top"
            trigger={(props) => (
              <Button
                {...props}
                variant="primary"
                disabled={isBusy}
                aria-label={t(`${kind}.chooseApprovalMode`)}
              >
                <ChevronDownIcon size={14} />
              </Button>
            )}
          >
            {(close) =>
              PERMISSION_MODES.map((value) => (
                <MenuItem
                  key={value}
                  checked={value === mode}
                  hint={value === 'auto' ? t(`${kind}.autoWarning`) : undefined}
                  onClick={() => {
                    close();
                    // The entry's value is passed on directly because `setMode` takes effect with
                    // the next render; `mode` would still be the old choice here.
                    void resolve('approve', value);
                  }}
                >
                  {t(`${kind}.${APPROVAL_TEXTS[value][1]}`)}
                </MenuItem>
              ))
            }
          </Menu>
        </span>
      </div>
    </section>
  );
}
