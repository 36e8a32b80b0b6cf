import { useEffect, useEffectEvent } from 'react';
import { offerShortcut } from '#renderer/commands';
import { useAppStore } from '#renderer/store';
import {
  cancelDictation,
  canRetry,
  cleanUpDictation,
  finishDictation,
  followDictation,
  isActivePhase,
  leaveDictation,
  retryDictation,
  startDictation,
  useDictation,
} from './dictation.ts';

/**
 * Dictation for the draft on screen. `toggle` starts a recording, unless that is blocked, and ends
 * one that listens. Words that are kept come first: they are written down once more. The microphone
 * is open only while the composer is there to show it.
 */
export function useVoiceInput(draftKey: string, blocked: boolean) {
  const isShown = useAppStore(({ page }) => page === 'chat');
  const phase = useDictation((state) => state.phase);
  const isActive = isActivePhase(phase);

  const toggle = () => {
    if (isActive) void finishDictation();
    else if (canRetry(useDictation.getState())) void retryDictation();
    else if (!blocked) void startDictation(draftKey);
  };

  useEffect(followDictation, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each draft has recordings of its own
  useEffect(() => cleanUpDictation, [draftKey]);

  const toggleByKey = useEffectEvent(toggle);
  useEffect(() => {
    if (isShown) return offerShortcut('voiceToggle', () => toggleByKey());
    leaveDictation();
    return undefined;
  }, [isShown]);

  const canCancel = isShown && (isActive || phase === 'error');
  useEffect(
    () => (canCancel ? offerShortcut('voiceCancel', cancelDictation) : undefined),
    [canCancel],
  );

  return { phase, toggle };
}
