/*
 * Draws the button that toggles the work panel, following the store for whether it is offered and
 * whether it is pressed.
 */
import { PanelRightClose, PanelRightOpen } from 'lucide-react';
import { withShortcut } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { scaledIcon, TooltipButton } from '#renderer/kit';
import { hasWorkPanel, isWorkPanelShown, useAppStore } from '#renderer/store';

const OpenIcon = scaledIcon(PanelRightOpen);
/**
 * Shown while the panel is open: the picture tells what a click will do, not how things stand.
 */
const CloseIcon = scaledIcon(PanelRightClose);

/** Shows and hides the work panel, once there is something in it. */
export function WorkPanelToggle() {
  const { t } = useTranslator();
  const isOffered = useAppStore((state) => state.page !== 'settings' && hasWorkPanel(state));
  const isOpen = useAppStore(isWorkPanelShown);
  const { toggleWorkPanel } = useAppStore.getState();
  // Stays below the hooks, which React needs to run in the same order in each render.
  if (!isOffered) return null;
  return (
    <TooltipButton
      className="icon-btn work-panel-toggle no-drag"
      tooltip={withShortcut(t('nav.toggleWorkPanel'), 'openWorkPanel')}
      visibleLabel={t('nav.toggleWorkPanel')}
      aria-pressed={isOpen}
      onClick={toggleWorkPanel}
    >
      {isOpen ? <CloseIcon /> : <OpenIcon />}
    </TooltipButton>
  );
}
