import './key-recorder.css';
import { Fragment, type KeyboardEvent } from 'react';
import { useTranslator } from '#renderer/foundation';
import { keybindingDisplayParts } from '#shared/keys';
import { joinClassNames } from './elements.ts';

export interface KeybindingDisplayProps {
  binding: string | null | undefined;
  /** The system, whose keys have their own names. */
  platform: string;
  unboundLabel: string;
}

/** The keys of a shortcut, each as its cap. */
export function KeybindingDisplay({ binding, platform, unboundLabel }: KeybindingDisplayProps) {
  if (!binding) return <span className="shortcut-unbound">{unboundLabel}</span>;
  const parts = keybindingDisplayParts(binding, platform);
  return (
    <span className="shortcut-keybinding" role="img" aria-label={parts.join('+')}>
      {parts.map((part, index) => (
        <Fragment key={part}>
          {index > 0 && <span className="shortcut-key-plus">+</span>}
          <kbd>{part}</kbd>
        </Fragment>
      ))}
    </span>
  );
}

export interface KeyRecorderProps extends Omit<KeybindingDisplayProps, 'unboundLabel'> {
  /** The accessible name: whose shortcut it is. */
  label: string;
  isRecording: boolean;
  /** Asks for the keys while it records. */
  recordingText?: string;
  disabled?: boolean;
  /** Begins to record, or ends it: by a second press, Escape, or because the focus went away. */
  onRecord(isRecording: boolean): void;
  /** A press while it records, Escape excepted. */
  onPress(event: KeyboardEvent): void;
}

/** Shows a shortcut, and takes another one from the keyboard. */
export function KeyRecorder(props: KeyRecorderProps) {
  const { label, binding, platform, isRecording, disabled, onRecord, onPress } = props;
  const { t } = useTranslator();
  const recording = props.recordingText ?? t('settings.shortcutRecording');
  const unbound = t('settings.shortcutUnbound');
  const keys = keybindingDisplayParts(binding, platform).join('+') || unbound;
  const record = (event: KeyboardEvent) => {
    if (!isRecording) return;
    event.preventDefault();
    // The window answers to shortcuts.
    event.stopPropagation();
    if (event.key === 'Escape') onRecord(false);
    else if (!event.repeat) onPress(event);
  };
  return (
    <button
      type="button"
      className={joinClassNames('shortcut-recorder', isRecording && 'recording')}
      aria-label={label}
      aria-description={isRecording ? recording : keys}
      aria-pressed={isRecording}
      disabled={disabled}
      onClick={() => onRecord(!isRecording)}
      onBlur={() => isRecording && onRecord(false)}
      onKeyDown={record}
    >
      {isRecording ? recording : <KeybindingDisplay {...props} unboundLabel={unbound} />}
    </button>
  );
}
