const PRESSED_BY_ENTER = 'button, a[href], summary, input';

/** Enter that is held down presses once, and not what takes the keyboard meanwhile either. */
export function installHeldEnterGuard(): void {
  const ignoreRepeated = (event: KeyboardEvent) => {
    const { repeat, key, target } = event;
    if (!repeat || key !== 'Enter') return;
    if (target instanceof Element && target.matches(PRESSED_BY_ENTER)) event.preventDefault();
  };
  window.addEventListener('keydown', ignoreRepeated, true);
}
