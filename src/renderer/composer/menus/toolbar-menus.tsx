/*
 * Gives the composer's toolbar its controls for mode, permission and model. They read what is
 * shown from useComposer and keep no state of their own, so a choice shows once the composer's
 * context brings it back. The mode chip and the permission menu send theirs through configure,
 * while the model menu hands the store's configureActiveSession on within its target.
 */
import { focusComposer, showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { PermissionMode, SessionMode } from '#shared/chat';
import { ModeIcon } from '../icons.tsx';
import { MODE_LABELS, nextMode } from '../labels.ts';
import { useBlockedReason } from '../state/blocked-reason.ts';
import { type ShownComposer, useComposer } from '../state/composer-context.ts';
import { ModelThinkingMenu } from './model-menu.tsx';
import { PermissionModeMenu } from './permission-menu.tsx';
import { ToolbarChip } from './toolbar-chip.tsx';

/** Changes one thing of what the next prompt is sent with, and says so when that fails. */
async function configure(
  { mode, provider, modelId, thinkingLevel }: ShownComposer,
  change: { mode?: SessionMode; permissionMode?: PermissionMode },
): Promise<void> {
  const { configureActiveSession } = useAppStore.getState();
  // The change comes last so that it wins: with agent shown, { mode: 'plan' } sends plan along
  // with the provider, model and thinking level on screen.
  const choice = { mode, providerId: provider?.id, modelId, thinkingLevel, ...change };
  // A rejection ends in a toast here, so the callers can leave the promise unawaited.
  await configureActiveSession(choice).catch(showErrorToast);
}

/** Agent, plan or goal: a press goes on to the next. */
export function ModeChip() {
  const { t } = useTranslator();
  const composer = useComposer();
  const { mode, planningLive, controlsBlocked } = composer;
  const blockedReason = useBlockedReason();
  // The text key is built from the mode, as in 'plan.planning', so a mode other than agent needs
  // such a text.
  const label = planningLive && mode !== 'agent' ? t(`${mode}.planning`) : t('settings.mode');
  return (
    <ToolbarChip
      icon={<ModeIcon mode={mode} />}
      isFoldable
      data-steps
      data-mode={mode}
      data-planning={planningLive || undefined}
      tooltip={blockedReason ?? label}
      ariaLabel={t('common.labelled', { label, value: t(MODE_LABELS[mode]) })}
      disabled={controlsBlocked}
      onClick={() => configure(composer, { mode: nextMode(mode) })}
    >
      {t(MODE_LABELS[mode])}
    </ToolbarChip>
  );
}

export function PermissionMenu() {
  const composer = useComposer();
  const { mode, composerPermissionMode, controlsBlocked } = composer;
  return (
    <PermissionModeMenu
      mode={mode}
      composerPermissionMode={composerPermissionMode}
      controlsBlocked={controlsBlocked}
      blockedReason={useBlockedReason()}
      onSelect={(choice) => {
        // The focus goes back at once, without waiting for the store.
        focusComposer();
        void configure(composer, { permissionMode: choice });
      }}
    />
  );
}

export function ModelMenu() {
  const { t } = useTranslator();
  const composer = useComposer();
  const { configureActiveSession } = useAppStore.getState();
  return (
    <ModelThinkingMenu
      target={{ ...composer, activeSessionId: composer.session?.id, configureActiveSession }}
      modelLabel={composer.modelLabel ?? t('chat.model')}
      blockedReason={useBlockedReason()}
    />
  );
}
