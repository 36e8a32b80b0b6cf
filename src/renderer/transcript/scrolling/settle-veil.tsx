/*
 * Lays a skeleton over a transcript while its layout is still moving. The phase only runs forward,
 * from covering through leaving to off: the hook measures the list once per frame until it
 * settles, then a timer ends the leaving phase. The component draws whatever phase it is given.
 */
import './settle-veil.css';
import { type RefObject, useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { initialSettleState, layoutSettleStep } from './layout-settle.ts';

const VEIL_LEAVE_MS = 160;

export type VeilPhase = 'covering' | 'leaving' | 'off';

/**
 * Covers a long transcript until its first layout stands still. `isReady` says that all of its rows
 * are there.
 */
export function useSettleVeil(
  scrollRef: RefObject<HTMLElement | null>,
  { isNeeded, isReady }: { isNeeded: boolean; isReady: boolean },
): VeilPhase {
  // isNeeded is read on the first render only; a later change neither raises nor removes the veil.
  const [phase, setPhase] = useState<VeilPhase>(isNeeded ? 'covering' : 'off');
  useEffect(() => {
    // Measuring waits for the rows, so the settling timeout does not start before they are there.
    if (phase !== 'covering' || !isReady) return;
    let state = initialSettleState(performance.now());
    let frame = requestAnimationFrame(function measure(now) {
      const scroller = scrollRef.current;
      const step = scroller && layoutSettleStep(state, scroller, now);
      // A missing scroller also ends the covering, so the veil cannot stay up with nothing to
      // measure.
      if (!step || step.settled) {
        setPhase('leaving');
        return;
      }
      state = step.state;
      frame = requestAnimationFrame(measure);
    });
    // Each measurement stores its successor in the same variable, so this cancels the pending
    // frame, not just the first.
    return () => cancelAnimationFrame(frame);
  }, [phase, isReady, scrollRef]);
  // A separate effect, because the change to leaving already cleans up the measuring one.
  useEffect(() => {
    if (phase !== 'leaving') return;
    const timer = setTimeout(() => setPhase('off'), VEIL_LEAVE_MS);
    return () => clearTimeout(timer);
  }, [phase]);
  return phase;
}

/** A conversation in outline: whose row it is, and how long its lines are. */
const SKELETON_ROWS: [role: 'user' | 'assistant', lines: string[]][] = [
  ['user', ['46%']],
  ['assistant', ['92%', '84%', '61%']],
  ['user', ['38%', '24%']],
  ['assistant', ['88%', '95%', '72%', '43%']],
  ['user', ['52%']],
  ['assistant', ['90%', '66%']],
];

export function SettleVeil({ phase }: { phase: VeilPhase }) {
  const { t } = useTranslator();
  if (phase === 'off') return null;
  return (
    <div
      className={`settle-veil ${phase}`}
      role="status"
      aria-busy={phase === 'covering'}
      aria-label={t('chat.loadingSession')}
    >
      {SKELETON_ROWS.map(([role, lines]) => (
        <div key={lines.join()} className={`settle-veil-row ${role}`}>
          {lines.map((width) => (
            <i key={width} style={{ width }} />
          ))}
        </div>
      ))}
    </div>
  );
}
