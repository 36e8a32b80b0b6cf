import { createContext, useContext, useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { sessionInView, useAppStore, usePlatformModelSync } from '#renderer/store';
import { type ComposerState, composerStateOf } from './composer-state.ts';

export interface ShownComposer extends ComposerState {
  variant: 'home' | 'docked';
  /**
   * True when nothing can be sent: for the reason of `inputBlocked`, or while a plan waits, or the
   * session gets another model.
   */
  sendBlocked: boolean;
}

const ComposerContext = createContext<ShownComposer | undefined>(undefined);
export const ComposerProvider = ComposerContext.Provider;

/** The settings of the composer on screen. Only for children of a `ComposerDock`. */
export function useComposer(): ShownComposer {
  const composer = useContext(ComposerContext);
  if (!composer) throw new Error('There is no composer around this');
  return composer;
}

/** Puts together the state for a dock, which hands it on: one answer for all that stands in it. */
export function useComposerState(variant: ShownComposer['variant']): ShownComposer {
  const source = useAppStore(
    useShallow((state) => ({
      activeSessionId: sessionInView(state),
      sessions: state.sessions,
      runningSessions: state.runningSessions,
      stoppingSessions: state.stoppingSessions,
      planningStates: state.planningStates,
      planCheckpoints: state.planCheckpoints,
      settings: state.settings,
      draftConfiguration: state.draftConfiguration,
      providers: state.providers,
      providerModels: state.providerModels,
    })),
  );
  // While a session loads, its draft can be written. Buttons rest: they still act on the session
  // before.
  const isArriving = useAppStore((state) => sessionInView(state) !== state.activeSessionId);
  const isSyncing = usePlatformModelSync();
  return useMemo(() => {
    const state = composerStateOf(source);
    return {
      ...state,
      variant,
      runActive: state.runActive && !isArriving,
      controlsBlocked: state.controlsBlocked || isArriving,
      sendBlocked: state.inputBlocked || state.approvalPending || isSyncing || isArriving,
    };
  }, [source, variant, isSyncing, isArriving]);
}
