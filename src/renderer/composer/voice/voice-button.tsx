import './voice-button.css';
import { Mic } from 'lucide-react';
import { withShortcut } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, scaledIcon, TooltipButton } from '#renderer/kit';
import { cancelDictation, isActivePhase, useDictation } from './dictation.ts';

const VoiceIcon = scaledIcon(Mic);

export interface VoiceButtonProps {
  /** No recording can begin. One that runs can be ended all the same. */
  disabled: boolean;
  onToggle(): void;
}

export function VoiceButton({ disabled, onToggle }: VoiceButtonProps) {
  const { t } = useTranslator();
  const phase = useDictation((state) => state.phase);
  const isActive = isActivePhase(phase);
  const isListening = phase === 'listening';
  const idleName = isActive ? t('settings.voiceCancel') : t('asr.start');
  const name = isListening ? t('asr.stop') : idleName;
  return (
    <TooltipButton
      className={joinClassNames('icon-btn voice-button', isActive && 'voice-active')}
      tooltip={withShortcut(name, isActive && !isListening ? 'voiceCancel' : 'voiceToggle')}
      ariaLabel={name}
      disabled={disabled && !isActive}
      // The keyboard stays with the draft, so that Enter sends what was said.
      onMouseDown={(event) => event.preventDefault()}
      onClick={({ detail: clicks }) => {
        // A double click means the same as one.
        if (clicks > 1) return;
        if (isActive && !isListening) cancelDictation();
        else onToggle();
      }}
    >
      <VoiceIcon />
      {isListening && <span className="voice-button-dot" />}
    </TooltipButton>
  );
}
