/*
 * Renders the row of controls that belongs to a draft, ending in one button that either sends or
 * stops. What is blocked or running comes from the composer context, while text and files are read
 * from the draft store under `draftKey`. Sending is left to the parent through `onSubmit`;
 * stopping goes straight to the app store.
 */
import './toolbar.css';
import type { MouseEvent } from 'react';
import { focusComposer, withShortcut } from '#renderer/commands';
import { useTranslator, windowBridge } from '#renderer/foundation';
import {
  EnhanceIcon,
  PlusIcon,
  SendIcon,
  Spinner,
  StopIcon,
  TooltipButton,
  UndoIcon,
} from '#renderer/kit';
import { EMPTY_DRAFT, isAsked, isJustReturned, useAppStore, useDrafts } from '#renderer/store';
import { keybindingDisplayParts } from '#shared/keys';
import { pickAndAttach } from './attachments/attach.ts';
import { ContextUsageInspector } from './menus/context-inspector.tsx';
import { ModeChip, ModelMenu, PermissionMenu } from './menus/toolbar-menus.tsx';
import { enhancePrompt, undoPromptEnhancement, useEnhancement } from './sending/enhancement.ts';
import { type ShownComposer, useComposer } from './state/composer-context.ts';

/** Whether there is anything in the draft that a model could put better: no files, no command. */
function useHasWords(key: string): boolean {
  // The selector answers with a boolean, so typing redraws the button when the answer flips and
  // not at each letter.
  return useDrafts((drafts) => {
    // Takes the first character that is neither white space nor in the private use area U+E000 to
    // U+F8FF. "  /help" gives "/" and so false, "fix it" gives "f" and so true, and an empty draft
    // has no match, which leaves `first` undefined.
    const [first] = /[^\s\uE000-\uF8FF]/.exec(drafts[key]?.text ?? '') ?? [];
    return first !== undefined && first !== '/';
  });
}

/**
 * The two buttons rest for different reasons. Enhancing needs words, a ready model and a send that
 * is not blocked; undoing needs only free controls, so it still works while the session gets
 * another model.
 */
function EnhanceButtons({ draftKey, composer }: { draftKey: string; composer: ShownComposer }) {
  const { t } = useTranslator();
  const { provider, modelId, modelReady, sendBlocked, controlsBlocked } = composer;
  const { enhancingPrompt, canUndo } = useEnhancement(draftKey);
  const hasWords = useHasWords(draftKey);
  return (
    <>
      {canUndo && (
        <TooltipButton
          className="composer-tool"
          tooltip={t('chat.undoEnhancement')}
          disabled={controlsBlocked}
          onClick={() => undoPromptEnhancement(draftKey)}
        >
          <UndoIcon />
        </TooltipButton>
      )}
      <TooltipButton
        className="composer-tool"
        tooltip={t('chat.enhancePrompt')}
        ariaLabel={t(enhancingPrompt ? 'chat.enhancingPrompt' : 'chat.enhancePrompt')}
        aria-busy={enhancingPrompt}
        disabled={!hasWords || !modelReady || sendBlocked || enhancingPrompt}
        onClick={() => enhancePrompt(draftKey, { providerId: provider?.id, modelId })}
      >
        {enhancingPrompt ? <Spinner size={14} /> : <EnhanceIcon />}
        {enhancingPrompt && <span>{t('chat.enhancingPrompt')}</span>}
      </TooltipButton>
    </>
  );
}

const steerKeys = () => {
  // Without a bridge to the window, the keys are shown as on macOS.
  const platform = windowBridge()?.platform ?? 'darwin';
  return keybindingDisplayParts('Alt+Enter', platform).join('+');
};

/** Whoever presses there by mouse writes on: the keyboard stays in the field, or comes to it. */
function keepWriting(event: MouseEvent<HTMLElement>) {
  // A menu of the toolbar lies elsewhere in the page, and has fields of its own.
  if (!event.currentTarget.contains(event.target as Node)) return;
  // Cancelling the press stops the browser from moving the focus to the button, while the click
  // still arrives. The next call covers the case that the focus was somewhere else before.
  event.preventDefault();
  focusComposer({ atOnce: true });
}

/** The settings of the next prompt, and the button that sends it. */
export function ComposerToolbar(props: { draftKey: string; busy: boolean; onSubmit(): void }) {
  const { draftKey, busy, onSubmit } = props;
  const { t } = useTranslator();
  const composer = useComposer();
  const { runActive, isStopping, sendBlocked, controlsBlocked } = composer;
  // Files alone are enough to send, but text of nothing except white space is not. A key without a
  // draft is read as `EMPTY_DRAFT`.
  const hasDraftContent = useDrafts((drafts) => {
    const { text, fileReferences } = drafts[draftKey] ?? EMPTY_DRAFT;
    return fileReferences.length > 0 || /\S/.test(text);
  });
  // A draft that carries `returnedAt` doesn't take the place of the stop button. With a run active
  // and "fix it" in the draft, stop stays while the mark is set, and send appears once it is gone.
  const isReturned = useDrafts((drafts) => drafts[draftKey]?.returnedAt !== undefined);
  const isAnswer = useAppStore(isAsked);
  // The longer tooltip names the shortcut for sending into a run. An answer to a question gets the
  // plain one, even though the run is active.
  const sendText =
    runActive && !isAnswer ? t('chat.sendWhileRunning', { shortcut: steerKeys() }) : t('chat.send');
  // `runActive` is already false while another session loads, so the last button can't stop the
  // run of the session before. On send, a truthy `isJustReturned` swallows the click and
  // `onSubmit` is not called.
  return (
    <div className="composer-toolbar" onMouseDownCapture={keepWriting}>
      <TooltipButton
        className="composer-tool composer-add"
        tooltip={t('chat.addFiles')}
        disabled={controlsBlocked}
        onClick={() => pickAndAttach(draftKey)}
      >
        <PlusIcon />
      </TooltipButton>
      <ModeChip />
      <PermissionMenu />
      <span className="composer-toolbar-space" />
      <ContextUsageInspector />
      <ModelMenu />
      <EnhanceButtons draftKey={draftKey} composer={composer} />
      {runActive && (!hasDraftContent || isReturned) ? (
        <TooltipButton
          className="composer-send stop-btn"
          tooltip={withShortcut(t('chat.stopGenerating'), 'abort')}
          ariaLabel={t('chat.stopGenerating')}
          aria-busy={isStopping}
          onClick={() => useAppStore.getState().abort()}
        >
          {isStopping ? <Spinner size={14} /> : <StopIcon size={12} />}
        </TooltipButton>
      ) : (
        <TooltipButton
          className="composer-send send-btn"
          tooltip={sendText}
          ariaLabel={t('chat.send')}
          disabled={!hasDraftContent || sendBlocked || busy}
          onClick={() => isJustReturned(draftKey) || onSubmit()}
        >
          <SendIcon strokeWidth={2.25} />
        </TooltipButton>
      )}
    </div>
  );
}
