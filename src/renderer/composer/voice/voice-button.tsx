import './voice-button.css';
import { Mic } from 'lucide-react';
import { withShortcut } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, scaledIcon, TooltipButton } from '#renderer/kit';
import { cancelDictation, canRetry, isActivePhase, useDictation } from './dictation.ts';

const VoiceIcon = scaledIcon(Mic);

export interface VoiceButtonProps {
  /** No recording can begin. One that runs can be ended all the same, and its words be had. */
  disabled: boolean;
  onToggle(): void;
}

export function VoiceButton({ disabled, onToggle }: VoiceButtonProps) {
  const { t } = useTranslator();
  const phase = useDictation((state) => state.phase);
  const isActive = isActivePhase(phase);
  const isListening = phase === 'listening';
  const hasWords = useDictation(canRetry);
  const startName = t(hasWords ? 'errors.action.retry' : 'asr.start');
  const activeName = t(isListening ? 'asr.stop' : 'settings.voiceCancel');
  const name = isActive ? activeName : startName;
  return (
    <TooltipButton
      className={joinClassNames('icon-btn voice-button', isActive && 'voice-active')}
      tooltip={withShortcut(name, isActive && !isListening ? 'voiceCancel' : 'voiceToggle')}
      ariaLabel={name}
      disabled={disabled && !isActive && !hasWords}
      // The keyboard stays with the draft, so that Enter sends what was said.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => {
        if (isActive && !isListening) cancelDictation();
        else onToggle();
      }}
    >
      <VoiceIcon />
      {isListening && <span className="voice-button-dot" />}
    </TooltipButton>
  );
}
