import { type SyntheticEvent, useLayoutEffect, useState } from 'react';
import { followPluginTheme, isPluginThemeShown, setPluginThemeAside } from '#renderer/theme';
import { type Sight, watchSight } from './sight.ts';

const GUARD_MS = 500;

function createGuard(isNeeded: boolean) {
  let openAt = 0;
  let isEarly = false;
  /** Only of a question, and only while a plugin's theme could hide it. */
  let sight: Sight | undefined;
  let returnTheme = () => {};
  const isClosed = () => performance.now() < openAt;
  const beginMoment = () => {
    openAt = performance.now() + GUARD_MS;
  };

  return {
    begin() {
      if (isNeeded) beginMoment();
      return () => returnTheme();
    },
    props: {
      ref(buttons: Element | null) {
        const question = buttons?.closest('.beyond-themes');
        if (!question) return;
        const endSight = () => {
          sight?.end();
          sight = undefined;
        };
        const watch = () => {
          endSight();
          if (!isPluginThemeShown()) return;
          sight = watchSight(question, () => {
            // Until now, the theme has hidden the question.
            if (!isClosed()) beginMoment();
          });
        };
        watch();
        const unfollow = followPluginTheme(() => {
          // A theme that comes and goes could hide a question but for the moment of the press.
          beginMoment();
          watch();
        });
        return () => {
          unfollow();
          endSight();
        };
      },
      onPointerDownCapture() {
        isEarly = isClosed();
      },
      // A key that is held down was pressed when it first said so.
      onKeyDownCapture({ repeat }: { repeat: boolean }) {
        if (!repeat) isEarly = isClosed();
      },
      onClickCapture(event: SyntheticEvent) {
        const isTooEarly = isEarly || isClosed();
        if (!isTooEarly && (!sight || sight.isClear())) return;
        event.preventDefault();
        event.stopPropagation();
        if (!isTooEarly && sight?.isHidden()) returnTheme = setPluginThemeAside();
      },
    },
  };
}

/**
 * Ignores presses in the first moment after buttons have come into view: the second press of a
 * double click must not answer the next request. Nor can a question be answered that a plugin's theme
 * has hidden: the theme is set aside until the question is over. Spread the answer over the element
 * with the buttons; another `shown` begins the moment anew. `isNeeded` tells whether there has to be
 * such a moment at all.
 */
export function usePressGuard(shown: unknown, isNeeded = true) {
  const [guard] = useState(() => createGuard(isNeeded));
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is shown now was not there before
  useLayoutEffect(guard.begin, [shown, guard]);
  return guard.props;
}
