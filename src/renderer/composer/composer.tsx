import './composer.css';
import { useEffect, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from '#renderer/kit';
import { adoptDraft, draftKey, useAppStore } from '#renderer/store';
import { ImageAttachments } from './attachments/image-attachments.tsx';
import { useFileDrop } from './attachments/use-file-drop.ts';
import { useComposer } from './dock/composer-context.ts';
import { ComposerInput } from './editor/composer-input.tsx';
import { giveBack, submitDraft, useIsRunningCommand } from './sending/submit.ts';
import { ComposerToolbar } from './toolbar.tsx';

/** Takes what the store gives back: a prompt that is edited again, or that came to nothing. */
function usePrefill(key: string): void {
  const prefill = useAppStore((state) => state.composerPrefill);
  useEffect(() => {
    if (!prefill || draftKey(prefill.sessionId) !== key) return;
    useAppStore.getState().clearComposerPrefill();
    giveBack(key, adoptDraft(prefill));
  }, [prefill, key]);
}

/** Where a prompt is written, with its pictures above and its settings below. */
export function Composer() {
  const { t } = useTranslator();
  const shell = useRef<HTMLDivElement>(null);
  const key = useAppStore((state) => draftKey(state.activeSessionId));
  const { variant, runActive, inputBlocked, controlsBlocked, sendBlocked, modelReady } =
    useComposer();
  const isRunningCommand = useIsRunningCommand(key);
  const { isTarget, handlers } = useFileDrop(key, controlsBlocked);
  usePrefill(key);
  const submit = ({ steer = false } = {}) =>
    void submitDraft(key, { steer, modelReady, sendBlocked });
  return (
    <div
      ref={shell}
      className={joinClassNames(
        'composer-shell',
        inputBlocked && 'is-gated',
        isTarget && 'is-drop-target',
      )}
      {...handlers}
    >
      <ImageAttachments draftKey={key} disabled={inputBlocked} />
      <ComposerInput
        draftKey={key}
        placeholder={t(variant === 'home' ? 'chat.placeholderHome' : 'chat.placeholder')}
        blocked={inputBlocked}
        runActive={runActive}
        onSubmit={submit}
        shellRef={shell}
      />
      <ComposerToolbar draftKey={key} busy={isRunningCommand} onSubmit={submit} />
    </div>
  );
}
