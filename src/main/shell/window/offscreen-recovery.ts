import type { Rectangle, ShellWindow } from '#platform';
import { Delay } from '../delay.ts';
import type { BoundsProbe } from './bounds-probe.ts';
import { WINDOW_MIN_HEIGHT, WINDOW_MIN_WIDTH } from './window-state.ts';

const RESCUE_WINDOW_BOUNDS = { x: 40, y: 30, width: 1200, height: 800 };
const WINDOW_BOUNDS_SETTLE_MS = 300;
const GUARD_MS = 350;
const PIN_MS = 4000;
/** The system may still push a window about for a while after it was first shown. */
const FOLLOW_UP_CHECKS_MS = [100, 250, 500, 1000, 2000, 3500, 5000, 8000, 12_000];
const WATCHDOG_MS = 1500;
/** A single empty answer of the probe can be chance. */
const MISSING_PROBE_LIMIT = 3;

const isTiny = ({ width, height }: Rectangle) => width < 500 || height < 400;

export interface OffscreenRecoveryOptions {
  window: ShellWindow;
  probe: BoundsProbe | undefined;
  platform: NodeJS.Platform;
  isLiveWindow(): boolean;
  /** Puts the window there as if it had always been. */
  moveTo(bounds: Rectangle): void;
}

/**
 * Keeps the main window usable: one that the system has shrunk to a sliver, or pushed off the
 * screen, is put back, and stays above the others for a moment so that the user finds it.
 */
export function keepWithinReach({
  window,
  probe,
  platform,
  isLiveWindow,
  moveTo,
}: OffscreenRecoveryOptions) {
  /** From the beginning of a rescue until its own moves have been told. */
  let boundsGuard = false;
  /** The window is resized on purpose, for a picture of it. */
  let isHeld = false;
  let emptyAnswers = 0;
  const release = new Delay(GUARD_MS, () => {
    boundsGuard = false;
  });
  const unpin = new Delay(PIN_MS, () => window.setAlwaysOnTop(false));

  /** Whether the system shows the window out of reach, whatever it tells the application. */
  function isShelved(): boolean {
    if (!probe) return false;
    const seen = probe.read();
    emptyAnswers = seen ? 0 : emptyAnswers + 1;
    return seen ? isTiny(seen) || seen.x < -40 : emptyAnswers >= MISSING_PROBE_LIMIT;
  }

  function ensureStableBounds(): void {
    if (!isLiveWindow() || boundsGuard || isHeld || window.isMinimized || !window.isVisible) return;
    const before = { window: window.bounds, system: probe?.read() };
    const shelved = isShelved();
    if (!shelved && !isTiny(window.bounds)) return;

    boundsGuard = true;
    release.start();
    window.setMinimumSize({ width: WINDOW_MIN_WIDTH, height: WINDOW_MIN_HEIGHT });
    // The system lets go of a shelved window only when it comes up anew.
    if (shelved) window.hide();
    moveTo(RESCUE_WINDOW_BOUNDS);
    window.show();
    window.focus();
    window.raise();
    window.setAlwaysOnTop(true);
    unpin.start();
    probe?.forget();
    const after = { window: window.bounds, system: probe?.read() };
    console.log('BOUNDS_RESTORE', JSON.stringify({ before, shelved, after }));
  }

  const checkSettled = new Delay(WINDOW_BOUNDS_SETTLE_MS, ensureStableBounds);
  const scheduleBoundsCheck = () => checkSettled.start();
  const boundsWatchdog =
    platform === 'darwin' ? setInterval(ensureStableBounds, WATCHDOG_MS) : undefined;
  let followUps: NodeJS.Timeout[] = [];

  window.onMove(scheduleBoundsCheck);
  window.onResize(scheduleBoundsCheck);
  window.onShow(ensureStableBounds);
  window.onFocus(ensureStableBounds);
  window.onStateChange(ensureStableBounds);

  return {
    isRecovering: () => boundsGuard,

    /** While true, the window may have any size. */
    hold(held: boolean): void {
      isHeld = held;
    },

    /** The window has come up for the first time. */
    shown(): void {
      followUps = FOLLOW_UP_CHECKS_MS.map((delay) => setTimeout(ensureStableBounds, delay));
    },

    dispose(): void {
      for (const delay of [release, unpin, checkSettled]) delay.stop();
      for (const timer of [boundsWatchdog, ...followUps]) clearTimeout(timer);
    },
  };
}
