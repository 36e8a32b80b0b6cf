/*
 * Shows a proposal with buttons to reject it, to approve it in the remembered permission mode, or
 * to approve it in another mode from a menu. The decisions go through `resolve`, which notes the
 * action under way, hands the store the proposal's identifiers with it, and gives the buttons back
 * only when the store call fails. The trimmed artifact path decides the layout: with a path, the
 * title carries a button that opens the file in the work panel; without one, the plan's Markdown
 * stands in the card.
 */
import './plan-approval-bar.css';
import { useState } from 'react';
import { focusComposer, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronDownIcon,
  Menu,
  MenuItem,
  ReadIcon,
  RequestCard,
  StatusMark,
} from '#renderer/kit';
import { fileTabFor, useAppStore } from '#renderer/store';
import { FilePath, Markdown } from '#renderer/transcript';
import { PERMISSION_MODES, type PermissionMode, type PlanProposal } from '#shared/chat';
import { legibleName } from '#shared/legible';
import { loadPlanApprovalMode, savePlanApprovalMode } from '../labels.ts';

/** The texts of each mode: the button's, and that of its menu entry. */
const APPROVAL_TEXTS = {
  ask: ['approveAsk', 'ask'],
  'accept-edits': ['approveAcceptEdits', 'acceptEdits'],
  auto: ['approveAuto', 'auto'],
} as const;

/**
 * A plan or goal that waits for the user's decision. Its text stands beside the conversation, or here
 * where its file is on another machine.
 */
export function PlanApprovalBar({ proposal }: { proposal: PlanProposal }) {
  const { t } = useTranslator();
  // The function itself is passed, so React calls it for the first render's value; later renders
  // keep what `setMode` last set and do not go back to the stored mode.
  const [mode, setMode] = useState(loadPlanApprovalMode);
  // Undefined while the user decides, else the action on its way. Either action disables both
  // buttons, but only the pressed one looks busy: during 'reject' the approving button keeps its
  // mode's text.
  const [resolving, setResolving] = useState<'approve' | 'reject'>();
  const isBusy = resolving !== undefined;
  const { id: proposalId, sessionId, turnId, toolCallId, version, kind, artifact } = proposal;
  // Undefined without an artifact and '' for a path of blanks. Both count as no path, so the card
  // falls back to the plan's text and offers no button to open.
  const path = artifact?.relativePath.trim();

  const resolve = async (action: 'approve' | 'reject', targetPermissionMode?: PermissionMode) => {
    if (isBusy) return;
    // A rejection passes no mode and leaves the remembered one alone. An approval stores its mode
    // before the outcome is known, so a failed call keeps it as the main button's choice.
    if (targetPermissionMode) {
      setMode(targetPermissionMode);
      savePlanApprovalMode(targetPermissionMode);
    }
    setResolving(action);
    // The buttons rest now, and whoever has pressed one by key writes on.
    focusComposer();
    // For a rejection the spread of undefined below adds nothing, so the `targetPermissionMode`
    // key is absent rather than present and undefined.
    const decision = { proposalId, sessionId, turnId, toolCallId, version, action };
    try {
      await useAppStore
        .getState()
        .resolvePlan({ ...decision, ...(targetPermissionMode && { targetPermissionMode }) });
    } catch (error) {
      showErrorToast(error);
      // After a success `resolving` stays set, so an answered proposal offers no second decision
      // while its card is still on screen.
      setResolving(undefined);
    }
  };
  const open = () => {
    // Read at the press instead of subscribed to, so a change of the plugin views does not redraw
    // the card, and the tab is chosen by those present now.
    const { openWorkPanelTabForSession, pluginViews } = useAppStore.getState();
    if (path) openWorkPanelTabForSession(sessionId, fileTabFor(path, pluginViews));
  };

  return (
    <RequestCard
      className="plan-approval-bar"
      label={t(`${kind}.approvalRegion`)}
      isBusy={isBusy}
      shown={proposal.id}
      data-kind={kind}
      data-status={proposal.status}
      data-execution-state={proposal.executionState ?? ''}
    >
      <p role="status" className="sr-only">
        {t(`${kind}.readyAnnouncement`)}
      </p>
      <div className="request-card-title plan-approval-title">
        <StatusMark status="permission" label={t(`${kind}.approvalRegion`)} />
        <h2>{legibleName(proposal.title.trim()) || t(`${kind}.untitled`)}</h2>
        {path && (
          <button
            type="button"
            className="plan-approval-artifact"
            title={path}
            aria-label={t(`${kind}.openArtifactLabel`, { path })}
            onClick={open}
          >
            <ReadIcon size={13} />
            {t(`${kind}.openArtifact`)}
            <FilePath path={path} />
          </button>
        )}
      </div>
      {!path && proposal.plan && (
        <div className="plan-approval-text">
          <Markdown source={proposal.plan} hidesNothing />
        </div>
      )}
      <div className="plan-approval-actions">
        <Button
          variant="ghost"
          className="plan-approval-reject"
          busy={resolving === 'reject'}
          disabled={isBusy}
          onClick={() => resolve('reject')}
        >
          {t(`${kind}.reject`)}
        </Button>
        <span className="plan-approval-split">
          <Button
            variant="primary"
            className="plan-approval-approve-main"
            busy={resolving === 'approve'}
            disabled={isBusy}
            onClick={() => resolve('approve', mode)}
          >
            {t(
              resolving === 'approve' ? `${kind}.approving` : `${kind}.${APPROVAL_TEXTS[mode][0]}`,
            )}
          </Button>
          <Menu
            label={t(`${kind}.chooseApprovalMode`)}
            menuClassName="plan-approval-menu"
            align="end"
            trigger={(props) => (
              <Button
                {...props}
                variant="primary"
                className="plan-approval-approve-menu"
                disabled={isBusy}
                title={t(`${kind}.chooseApprovalMode`)}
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
                  data-approval-mode={value}
                  checked={value === mode}
                  hint={value === 'auto' ? t(`${kind}.autoWarning`) : undefined}
                  onClick={() => {
                    // An entry approves at once; it does not merely set the main button. With
                    // 'ask' remembered, pressing 'auto' calls `resolve('approve', 'auto')`, which
                    // also makes 'auto' the checked entry.
                    close();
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
    </RequestCard>
  );
}
