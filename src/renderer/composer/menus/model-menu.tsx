/*
 * Puts a chip in the composer's toolbar that names the model and its thinking level, and opens a
 * menu to change both. `ModelThinkingMenu` owns the open state and the `useModelMenu` hook, and
 * hands both down to `OpenMenu`. That one switches between a root view, with the model entry and
 * the level slider, and the full list of models. Picking a model leads back to the root view, not
 * out of the menu. Keys pressed in the menu pass through `moveByKey`, which rules the way of Tab.
 */
import './model-menu.css';
import { type KeyboardEvent, type ReactNode, useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  ChevronIcon,
  ListboxPopup,
  MenuItem,
  ModelIcon,
  moveFocusByKey,
  ThinkingSlider,
} from '#renderer/kit';
import type { SessionThinkingLevel } from '#shared/chat';
import { sessionThinkingLevelOptions } from '#shared/models';
import { ModelMenuList, useListedModels } from './model-menu-list.tsx';
import { ToolbarChip } from './toolbar-chip.tsx';
import { type ModelTarget, useModelMenu } from './use-model-menu.ts';

export interface ModelThinkingMenuProps {
  target: ModelTarget;
  modelLabel: string;
  /** Why there is nothing to choose, while that is so. */
  blockedReason?: string | undefined;
  /** Items above the model; `close` ends the menu. */
  rootActions?(close: () => void): ReactNode;
}

interface OpenMenuProps extends ModelThinkingMenuProps {
  /**
   * Created by the outer component, so its state does not hang on which view is mounted in here.
   */
  modelMenu: ReturnType<typeof useModelMenu>;
  onClose(): void;
}

function OpenMenu(props: OpenMenuProps) {
  const { target, modelLabel, rootActions, modelMenu, onClose } = props;
  const { provider, modelId, thinkingProvider, thinkingLevel } = target;
  const { t } = useTranslator();
  const [isList, setList] = useState(false);
  // Must stay above the early return, since hooks have to run in the same order on each render. It
  // also means that lists are requested while the root view is still showing.
  useListedModels();
  if (isList) {
    return (
      <ModelMenuList
        selectedProviderId={provider?.id}
        selectedModelId={modelId}
        onBack={() => setList(false)}
        onSelect={async (option) => {
          // The list stays open if the choice did not go through. On success the root view
          // returns, where the levels of the new model can be set.
          if (await modelMenu.selectModel(option)) setList(false);
        }}
      />
    );
  }
  // With no provider, or one that does not reason, the options are built from an empty list.
  const { supportsReasoning, supportedThinkingLevels } = thinkingProvider ?? {};
  const thinkingMenuLevels = sessionThinkingLevelOptions(
    supportsReasoning ? supportedThinkingLevels : [],
  );
  // A slider needs at least two levels to be of use. Its key holds provider, model and levels, so
  // a change in one of them mounts a new slider rather than keeping the state of the old.
  return (
    <>
      {rootActions?.(onClose)}
      <MenuItem
        className="composer-menu-entry"
        autoFocus
        title={modelLabel}
        trailing={
          <>
            <span className="truncate">{modelLabel}</span>
            <ChevronIcon size={14} />
          </>
        }
        onClick={() => setList(true)}
      >
        {t('chat.model')}
      </MenuItem>
      {thinkingMenuLevels.length > 1 && (
        <div className="model-menu-levels">
          <p aria-hidden="true">{t('chat.reasoningLevel')}</p>
          <ThinkingSlider
            key={`${provider?.id}/${modelId}/${thinkingMenuLevels}`}
            levels={thinkingMenuLevels}
            level={thinkingLevel}
            label={t('chat.reasoningLevel')}
            commit={(level) => modelMenu.commitThinkingLevel(level as SessionThinkingLevel)}
          />
        </div>
      )}
    </>
  );
}

/** Tab goes on to the slider and back, and from there out of the menu. Letters call its entries. */
function moveByKey(event: KeyboardEvent<HTMLDivElement>, close: () => void): void {
  // Printable keys have names of one character. Arrows, Enter and other named keys are not handed
  // on here.
  if (event.key.length === 1) moveFocusByKey(event);
  if (event.key !== 'Tab') return;
  event.preventDefault();
  // Missing in the list of models and where there are fewer than two levels; each Tab then closes
  // the menu.
  const slider = event.currentTarget.querySelector<HTMLElement>('input[type="range"]');
  const isOnSlider = event.target === slider;
  // Tab from an entry goes to the slider, Shift+Tab from the slider to the first button, which may
  // be a root action above the model. Tab on the slider and Shift+Tab on an entry close the menu.
  if (slider && !isOnSlider && !event.shiftKey) slider.focus();
  else if (isOnSlider && event.shiftKey) event.currentTarget.querySelector('button')?.focus();
  else close();
}

/** Which model works, and how hard it thinks. */
export function ModelThinkingMenu(props: ModelThinkingMenuProps) {
  const { target, modelLabel, blockedReason } = props;
  const { thinkingLevel, controlsBlocked } = target;
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const modelMenu = useModelMenu(target, isOpen);
  const close = () => setOpen(false);
  // Closing for good, not just hiding: otherwise the menu would spring open again as soon as the
  // block is lifted.
  useEffect(() => {
    if (controlsBlocked) setOpen(false);
  }, [controlsBlocked]);
  // Spoken with the chip in all cases, even for `off`, which the chip's visible detail leaves out.
  const level = t('common.labelled', {
    label: t('chat.reasoningLevel'),
    value: thinkingLevel,
  });
  const model = t('common.labelled', { label: t('chat.model'), value: modelLabel });
  return (
    <ListboxPopup
      role="menu"
      align="end"
      side="top"
      label={`${t('chat.model')} ${t('chat.reasoningLevel')}`}
      menuClassName="model-menu"
      open={isOpen}
      onClose={close}
      onMenuKeyDown={(event) => moveByKey(event, close)}
      trigger={(ref) => (
        <ToolbarChip
          ref={ref}
          className="model-chip"
          icon={<ModelIcon size={14} />}
          detail={thinkingLevel !== 'off' && thinkingLevel}
          opensMenu
          tooltip={blockedReason ?? `${modelLabel} · ${level}`}
          ariaLabel={`${model}. ${level}`}
          aria-haspopup="menu"
          aria-expanded={isOpen}
          disabled={controlsBlocked}
          onClick={() => setOpen(!isOpen)}
        >
          {modelLabel}
        </ToolbarChip>
      )}
    >
      <OpenMenu {...props} modelMenu={modelMenu} onClose={close} />
    </ListboxPopup>
  );
}
