import { useEffect, useRef, useState } from 'react';
import { focusComposer } from '#renderer/commands';
import { changeDraft, deleteDraft, useAppStore, useDrafts } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';

/** The text as the user typed it: a command, where the message holds what it was expanded to. */
const editSource = ({ command, content }: TranscriptMessage) => command ?? content;

export interface MessageEdit {
  /** The text in the editor; nothing while none is open. */
  text: string | undefined;
  /** The whole message is on its way to the editor. */
  isPreparing: boolean;
  isSubmitting: boolean;
  start(): void;
  change(text: string): void;
  cancel(): void;
  submit(): void;
}

/**
 * Lets the user rewrite one of their prompts, and asks again from there on. What is written is a
 * draft: it outlives the page, and the message, which leaves the screen while it is sent anew.
 */
export function useMessageEdit(message: TranscriptMessage, isRunning: boolean): MessageEdit {
  const { id, attachments = [] } = message;
  const key = `edit:${id}`;
  const text = useDrafts((drafts) => drafts[key]?.text);
  const [isSubmitting, setSubmitting] = useState(false);
  const [isPreparing, setPreparing] = useState(false);
  const preparation = useRef<AbortController>(undefined);
  useEffect(() => () => preparation.current?.abort(), []);

  const change = (changed: string) => changeDraft(key, { text: changed });

  const prepare = async () => {
    if (isRunning || isPreparing) return;
    const controller = new AbortController();
    preparation.current = controller;
    setPreparing(true);
    // Going to another session meanwhile cancels the editing.
    const unsubscribe = useAppStore.subscribe((next, previous) => {
      const hasMoved =
        next.activeSessionId !== previous.activeSessionId ||
        next.selectingSessionId !== previous.selectingSessionId;
      if (hasMoved) controller.abort();
    });
    const { prepareUserMessageEdit } = useAppStore.getState();
    const whole = await prepareUserMessageEdit(id, controller.signal);
    unsubscribe();
    if (preparation.current !== controller) return;
    preparation.current = undefined;
    setPreparing(false);
    if (whole && !controller.signal.aborted) change(editSource(whole));
  };

  const submit = async () => {
    const content = text?.trim() ?? '';
    if (isSubmitting || (!content && attachments.length === 0)) return;
    setSubmitting(true);
    // The editor is no place to write any more.
    focusComposer();
    const isSent = await useAppStore.getState().editUserMessage(id, content, attachments);
    setSubmitting(false);
    if (isSent) deleteDraft(key);
  };

  return {
    text,
    isPreparing,
    isSubmitting,
    start: () => void prepare(),
    change,
    cancel() {
      deleteDraft(key);
      focusComposer();
    },
    submit: () => void submit(),
  };
}
