import { useEffect, useEffectEvent } from 'react';
import { offerShortcut } from '#renderer/commands';
import { useAppStore } from '#renderer/store';
import {
  cancelDictation,
  finishDictation,
  followDictation,
  isActivePhase,
  startDictation,
  useDictation,
} from './dictation.ts';

/**
 * Dictation for the draft on screen. `toggle` starts a recording, unless that is blocked, and ends
 * one that listens. The microphone is open only while the composer is there to show it.
 */
export function useVoice(draftKey: string, blocked: boolean): { toggle(): void } {
  const isShown = useAppStore(({ page }) => page === 'chat');
  const isActive = useDictation(({ phase }) => isActivePhase(phase));
  const hasFailed = useDictation(({ phase }) => phase === 'error');

  const toggle = () => {
    if (isActive) void finishDictation();
    else if (!blocked) void startDictation(draftKey);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: each draft has recordings of its own
  useEffect(followDictation, [draftKey]);

  const toggleByKey = useEffectEvent(toggle);
  useEffect(() => {
    if (isShown) return offerShortcut('voiceToggle', () => toggleByKey());
    // Another page lies over the draft. What was said so far is not lost.
    if (useDictation.getState().phase === 'listening') void finishDictation();
    else if (useDictation.getState().phase !== 'transcribing') cancelDictation();
    return undefined;
  }, [isShown]);
  useEffect(() => {
    if (isShown && (isActive || hasFailed)) return offerShortcut('voiceCancel', cancelDictation);
    return undefined;
  }, [isShown, isActive, hasFailed]);

  return { toggle };
}
