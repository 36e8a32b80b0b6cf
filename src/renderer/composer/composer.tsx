/*
 * Draws the prompt field and joins dropping, dictation, placeholders and sending around it. The
 * draft key is derived from the session in view and is handed to nearly all of these parts, so
 * they work on the same draft. What is blocked or ready comes from the shared composer state. The
 * field, the toolbar and a released prompt go through one submit function.
 */
import './composer.css';
import { useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from '#renderer/kit';
import {
  draftKey,
  draftSessionId,
  findSession,
  isKeptHere,
  sessionInView,
  useAppStore,
} from '#renderer/store';
import { takeDroppedItems } from './attachments/dropped-items.ts';
import { ImageAttachments } from './attachments/image-attachments.tsx';
import { useFileDrop } from './attachments/use-file-drop.ts';
import { leaveProject } from './editor/file-actions.ts';
import { ComposerInput } from './field/composer-input.tsx';
import { projectOfPrompt } from './references.ts';
import { useReleasedPrompt } from './sending/held-prompt.ts';
import { submitDraft, useIsWaitingDraft } from './sending/submit.ts';
import { useComposer } from './state/composer-context.ts';
import { ComposerToolbar } from './toolbar.tsx';
import { finishDictation } from './voice/dictation.ts';
import { useVoiceInput } from './voice/use-voice-input.ts';
import { VoiceButton } from './voice/voice-button.tsx';
import { VoiceOverlay } from './voice/voice-overlay.tsx';

/** Placeholders of the empty field. Each conversation shows the next of them. */
const PLACEHOLDERS = {
  home: ['chat.placeholderHome', 'chat.placeholderHomeHint', 'chat.placeholderShortcut'],
  docked: ['chat.placeholder', 'chat.placeholderHint', 'chat.placeholderShortcut'],
} as const;
/**
 * Lives outside the component, so that the count goes on from one mounted composer to the next.
 */
let placeholderCount = 0;

function usePlaceholder(key: string, variant: keyof typeof PLACEHOLDERS) {
  const { t } = useTranslator();
  const isHere = useAppStore((state) => isKeptHere(findSession(state, draftSessionId(key))));
  // The initialiser runs at mount, so the text does not change while one composer is on screen.
  // Successive composers get 0, 1, 2 and then 0 again.
  const [placeholderIndex] = useState(() => placeholderCount++ % 3);
  // The hint about files is picked out by its place, so it must stay second in both lists.
  const [label, filesHint] = PLACEHOLDERS[variant];
  const text = PLACEHOLDERS[variant][placeholderIndex] ?? label;
  // Files of another machine can't be offered.
  return { label: t(label), placeholderText: t(text === filesHint && !isHere ? label : text) };
}

/** Keeps in a draft only what there is in the project that it is for. */
function useProjectOfDraft(key: string): void {
  const projectPath = useAppStore(projectOfPrompt);
  // Runs at mount as well as on a change, so a draft that is opened under another project is
  // checked too.
  useEffect(() => leaveProject(key, projectPath), [key, projectPath]);
}

/** The field for a prompt, with its pictures above and its settings below. */
export function Composer() {
  const shell = useRef<HTMLDivElement>(null);
  const key = useAppStore((state) => draftKey(sessionInView(state)));
  const { t } = useTranslator();
  const { showToast } = useAppStore.getState();
  const composer = useComposer();
  const { variant, runActive, approvalPending, modelReady } = composer;
  const { inputBlocked, controlsBlocked, sendBlocked } = composer;
  const isWaiting = useIsWaitingDraft(key);
  const { dropTargetActive, handlers } = useFileDrop(
    (items) => takeDroppedItems(key, items),
    controlsBlocked,
  );
  const voice = useVoiceInput(key, controlsBlocked);
  const placeholder = usePlaceholder(key, variant);
  useProjectOfDraft(key);
  // Transcribing counts as speaking, since the last words have been said but are not in the draft
  // yet.
  const isSpeaking = voice.phase === 'listening' || voice.phase === 'transcribing';
  // The order of the checks matters. A call during speech ends the dictation and goes no further
  // here, so `steer` is not passed on either. A pending plan approval then stops the prompt with a
  // toast, before submitDraft is reached.
  const submit = ({ steer = false } = {}) => {
    // What is being said belongs to the prompt, and is read before it is sent.
    if (isSpeaking) void finishDictation();
    else if (approvalPending) showToast(t('composer.approvalPending'));
    else void submitDraft(key, { steer, modelReady, inputBlocked, sendBlocked });
  };
  // Takes the same submit function, so a prompt that was held back meets the same checks for
  // speech and approval as one sent by hand.
  useReleasedPrompt(key, modelReady && !sendBlocked, submit);
  return (
    <div
      ref={shell}
      className={joinClassNames(
        'composer-shell',
        inputBlocked && 'is-gated',
        dropTargetActive && 'is-drop-target',
        voice.phase === 'listening' && 'is-listening',
      )}
      {...handlers}
    >
      <ImageAttachments draftKey={key} disabled={inputBlocked} />
      <ComposerInput
        draftKey={key}
        {...placeholder}
        inputBlocked={inputBlocked}
        runActive={runActive}
        onSubmit={submit}
        shellRef={shell}
        inputAction={<VoiceButton disabled={controlsBlocked} onToggle={voice.toggle} />}
      />
      <VoiceOverlay />
      <ComposerToolbar draftKey={key} busy={isWaiting} onSubmit={submit} />
    </div>
  );
}
