/*
 * Draws the panel of a recording from the state in `useDictation`, and hands its buttons to the
 * functions beside that store, so nothing about the recording is kept here. The panel mounts when
 * a phase worth showing begins and goes at 'idle' or 'done'. Volume and seconds are read in small
 * components of their own, so that their frequent changes don't redraw the whole panel.
 */
import './voice-overlay.css';
import { AudioLines } from 'lucide-react';
import { type CSSProperties, useEffect } from 'react';
import { focusComposer } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, StatusMark, scaledIcon } from '#renderer/kit';
import { formatMinutesSeconds } from '#renderer/transcript';
import type { VoiceState } from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import {
  cancelDictation,
  canRetry,
  finishDictation,
  retryDictation,
  useDictation,
} from './dictation.ts';

const SoundIcon = scaledIcon(AudioLines);

type ShownPhase = Exclude<VoiceState['phase'], 'idle' | 'done'>;

const PREPARING = ['asr.preparing', 'asr.panelPreparing'] as const;
/**
 * The record type demands texts for any phase that is added to `ShownPhase`. 'error' is left out
 * because its detail depends on the failure.
 */
const TEXTS: Record<Exclude<ShownPhase, 'error'>, readonly [title: TextKey, detail: TextKey]> = {
  preparing: PREPARING,
  starting: PREPARING,
  listening: ['settings.voiceRecording', 'asr.panelListening'],
  transcribing: ['settings.voiceTranscribing', 'asr.panelTranscribing'],
};

/** How much higher than its rest each bar can grow, in pixels. */
const BARS = Array.from({ length: 23 }, (_, index) => 12 + 23 * Math.abs(Math.sin(1.7 * index)));

/** Speech is far from as loud as a microphone can tell. */
const LOUDNESS = 4;

function Waveform() {
  const volume = useDictation(({ volumeLevel }) => volumeLevel);
  // A volume of 0.1 becomes 0.4, and from 0.25 on the bars are at their full reach. `NaN` would
  // pass through `Math.min` and `Math.max` into the style, so what is not finite counts as
  // silence.
  const level = Number.isFinite(volume) ? Math.min(1, Math.max(0, volume * LOUDNESS)) : 0;
  return (
    <span
      className="voice-waveform"
      style={{ '--voice-level': level } as CSSProperties}
      aria-hidden="true"
    >
      {BARS.map((reach) => (
        <i key={reach} style={{ '--reach': `${reach}px` } as CSSProperties} />
      ))}
    </span>
  );
}

function Duration() {
  // Rounding down inside the selector limits redraws to changes of the whole second: 12.2 and 12.9
  // both give 12.
  const seconds = useDictation(({ durationSeconds }) => Math.floor(durationSeconds));
  return <span className="voice-duration tabular">{formatMinutesSeconds(seconds)}</span>;
}

/** A failure is the key of its text, with what the service said behind a colon. */
function useFailureText(): string {
  const { t } = useTranslator();
  // "asr.errors.failed:503" gives the key "asr.errors.failed" and the status "503". Without a
  // colon the status is empty, and anything after a second colon is dropped.
  const [key = '', status = ''] = useDictation(({ error = '' }) => error).split(':');
  // Other messages, such as the plain text of a thrown error, have no such prefix and are shown as
  // the general failure.
  const isKnown = key.startsWith('asr.errors.');
  return t(isKnown ? (key as TextKey) : 'asr.errors.failed', { status });
}

function Panel({ phase }: { phase: ShownPhase }) {
  const { t } = useTranslator();
  const hasWords = useDictation(canRetry);
  // Read in each phase, since hooks can't be called conditionally, but used only after a failure.
  const failure = useFailureText();
  const hasFailed = phase === 'error';
  const [title, detail] = hasFailed
    ? [t('asr.panelError'), failure]
    : [t(TEXTS[phase][0]), t(TEXTS[phase][1])];
  // The button that was pressed goes with the panel.
  useEffect(
    () => () => {
      // This cleanup runs once the panel has left the page, and removing a focused button leaves
      // the focus on the body. If the user has moved on to another field, the focus stays there.
      // The empty dependency list keeps this from running when only the phase changes.
      if (document.activeElement === document.body) focusComposer();
    },
    [],
  );
  // Cancel is offered in each phase and also dismisses a failure. Stop needs a recording that
  // listens, and retry a failure with a duration above zero.
  return (
    <section className="voice-overlay" data-phase={phase} aria-label={t('asr.panelTitle')}>
      {hasFailed ? <StatusMark status="failed" label={t('chat.toolFailed')} /> : <SoundIcon />}
      <div className="voice-overlay-words">
        <p role="status" aria-atomic="true">
          <strong>{title}</strong> <span>{detail}</span>
        </p>
        {phase === 'listening' && <Duration />}
      </div>
      <div className="voice-overlay-actions">
        {phase === 'listening' && <Waveform />}
        {phase === 'transcribing' && (
          <span className="voice-dots" aria-hidden="true">
            <i />
            <i />
            <i />
          </span>
        )}
        <Button variant="ghost" size="sm" onClick={cancelDictation}>
          {t(hasFailed ? 'asr.dismiss' : 'settings.voiceCancel')}
        </Button>
        {phase === 'listening' && (
          <Button variant="primary" size="sm" onClick={finishDictation}>
            {t('asr.stop')}
          </Button>
        )}
        {hasWords && (
          <Button variant="secondary" size="sm" onClick={retryDictation}>
            {t('errors.action.retry')}
          </Button>
        )}
      </div>
    </section>
  );
}

/** Shows what the microphone does, between the draft and its settings. */
export function VoiceOverlay() {
  const phase = useDictation((state) => state.phase);
  return phase === 'idle' || phase === 'done' ? null : <Panel phase={phase} />;
}
