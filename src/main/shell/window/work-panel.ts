import {
  emptyWorkPanelReservationState,
  type WorkPanelReservation,
  type WorkPanelState,
} from '#main/core';
import type { Rectangle } from '#platform';
import { record } from '#shared/values';
import { baseWindowBounds, type DisplayTransition, reconcileBaseWindowBounds } from './geometry.ts';

const WORK_PANEL_MIN_WIDTH = 244;
const WORK_PANEL_MAX_WIDTH = 720;
const WORK_PANEL_CHAT_MIN_WIDTH = 1040;
const WORK_PANEL_CHAT_MAX_WIDTH = 10_000;

function wholeWidth(input: unknown, min: number, max: number): number | undefined {
  const width = record(input)?.width;
  return Number.isInteger(width) && Number(width) >= min && Number(width) <= max
    ? Number(width)
    : undefined;
}

/** The width that a page asks to hold for its work panel; nothing for what can't be one. */
export function parseWorkPanelReservationWidth(input: unknown): number | undefined {
  return wholeWidth(input, 0, 0) ?? wholeWidth(input, WORK_PANEL_MIN_WIDTH, WORK_PANEL_MAX_WIDTH);
}

export function parseWorkPanelChatWidth(input: unknown): number | undefined {
  return wholeWidth(input, WORK_PANEL_CHAT_MIN_WIDTH, WORK_PANEL_CHAT_MAX_WIDTH);
}

/**
 * The work panel's effect on the place of the main window. The panel takes its room from the page,
 * so the reservation is always empty; all that knows of it is here and in the geometry.
 */
export interface WorkPanelRuntime {
  /** The window cannot be made narrower. */
  workPanelMinimumWindowWidth(): number;
  /** The user's own placement, judged from where the window stands now. */
  observedWorkPanelBaseBounds(
    currentBounds: Rectangle,
    displayTransition: DisplayTransition,
  ): Rectangle;
  /** Tells how the display has changed since the last call. */
  classifyDisplayTransition(nextDisplayKey: string): DisplayTransition;
  /** Makes room for the panel, and answers how much there is. */
  applyWorkPanelReservation(): WorkPanelReservation;
}

export function createWorkPanelRuntime({
  state,
  windowMinWidth,
}: {
  state: WorkPanelState;
  windowMinWidth: number;
}): WorkPanelRuntime {
  return {
    workPanelMinimumWindowWidth: () => windowMinWidth + state.workPanelReservation.width,

    observedWorkPanelBaseBounds(
      currentBounds: Rectangle,
      displayTransition: DisplayTransition,
    ): Rectangle {
      const { workPanelBaseBounds, workPanelLastAppliedBounds, workPanelReservation } = state;
      return workPanelBaseBounds && workPanelLastAppliedBounds
        ? reconcileBaseWindowBounds({
            baseBounds: workPanelBaseBounds,
            lastAppliedBounds: workPanelLastAppliedBounds,
            currentBounds,
            displayTransition,
            reservation: workPanelReservation,
          })
        : baseWindowBounds(currentBounds, workPanelReservation);
    },

    classifyDisplayTransition(nextDisplayKey: string): DisplayTransition {
      const known = state.workPanelDisplayKey;
      if (known === null || known === nextDisplayKey) return 'none';
      return state.workPanelUserMovePending ? 'user-moved' : 'os-adjusted';
    },

    applyWorkPanelReservation(): WorkPanelReservation {
      state.requestedWorkPanelReservation = 0;
      state.workPanelReservation = emptyWorkPanelReservationState;
      return state.workPanelReservation;
    },
  };
}
