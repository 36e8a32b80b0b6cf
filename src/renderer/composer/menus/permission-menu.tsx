/*
 * Puts a chip in the composer's toolbar that shows the permission mode and opens a menu of the
 * modes to choose from. `PermissionModeMenu` keeps only whether the menu is open; the mode itself
 * comes in as a prop, and a choice goes out through `onSelect`. In a goal, or while the controls
 * are blocked, the chip is disabled and an open menu closes.
 */
import { useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ListboxPopup, MenuItem, moveFocusByKey, usePressGuard } from '#renderer/kit';
import { isPluginThemeShown } from '#renderer/theme';
import { PERMISSION_MODES, type PermissionMode, type SessionMode } from '#shared/chat';
import { PERMISSION_LABELS } from '../labels.ts';
import { ToolbarChip } from './toolbar-chip.tsx';

export interface PermissionModeMenuProps {
  mode: SessionMode;
  composerPermissionMode: PermissionMode;
  controlsBlocked: boolean;
  /** Why there is nothing to choose, while that is so. */
  blockedReason?: string | undefined;
  /**
   * Also called when the mode that is already checked is chosen again.
   */
  onSelect(permissionMode: PermissionMode): void;
}

type ChoicesProps = Pick<PermissionModeMenuProps, 'composerPermissionMode' | 'onSelect'>;

/** What can be chosen. A theme could have somebody press "Auto" who sees something else. */
function Choices({ composerPermissionMode, onSelect }: ChoicesProps) {
  const { t } = useTranslator();
  // Its handlers go on the wrapper around the choices, so one guard covers them all. Whether a
  // plugin's theme is shown is asked anew on each render.
  const guard = usePressGuard(undefined, isPluginThemeShown());
  return (
    <div role="none" {...guard}>
      {PERMISSION_MODES.map((choice) => (
        <MenuItem
          key={choice}
          checked={choice === composerPermissionMode}
          onClick={() => onSelect(choice)}
        >
          {t(PERMISSION_LABELS[choice])}
        </MenuItem>
      ))}
    </div>
  );
}

/**
 * The choice of what the agent may do without asking. A goal is always worked on without questions.
 */
export function PermissionModeMenu(props: PermissionModeMenuProps) {
  const { mode, composerPermissionMode, controlsBlocked, blockedReason, onSelect } = props;
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const isGoal = mode === 'goal';
  const isDisabled = isGoal || controlsBlocked;
  // A goal can begin or a block set in while the menu is open. Resetting the state keeps the menu
  // from coming back by itself once the chip is enabled again.
  useEffect(() => {
    if (isDisabled) setOpen(false);
  }, [isDisabled]);
  const close = () => setOpen(false);

  const name = t('chat.permissionMode');
  // A goal warns whatever the mode; a plan only with `auto`. For a plan in another mode `warning`
  // is false and the label is the bare name.
  const isRisky = isGoal || (mode === 'plan' && composerPermissionMode === 'auto');
  const warning = isRisky && t(isGoal ? 'goal.autoWarning' : 'plan.autoWarning');
  // A `blockedReason` takes the label's place in the tooltip, but the spoken label keeps the
  // warning.
  const label = warning ? `${name} · ${warning}` : name;
  return (
    <ListboxPopup
      role="menu"
      menuClassName="beyond-themes"
      side="top"
      label={name}
      open={isOpen}
      onClose={close}
      onMenuKeyDown={moveFocusByKey}
      trigger={(ref) => (
        <ToolbarChip
          ref={ref}
          opensMenu
          tooltip={blockedReason ?? label}
          ariaLabel={t('common.labelled', {
            label,
            value: t(PERMISSION_LABELS[composerPermissionMode]),
          })}
          aria-haspopup={isGoal ? undefined : 'menu'}
          aria-expanded={isGoal ? undefined : isOpen}
          disabled={isDisabled}
          onClick={() => setOpen(!isOpen)}
        >
          {t(PERMISSION_LABELS[composerPermissionMode])}
        </ToolbarChip>
      )}
    >
      <Choices
        composerPermissionMode={composerPermissionMode}
        onSelect={(choice) => {
          // Closes before the choice is reported, so the menu does not depend on what the caller
          // does with it.
          close();
          onSelect(choice);
        }}
      />
    </ListboxPopup>
  );
}
