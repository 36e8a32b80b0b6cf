/*
 * Shows the onboarding steps as buttons for as long as the store says the checklist is visible and
 * one of them is not done. The steps live in the store: showing the list fetches them again, and
 * dismissing it clears the flag there. A click looks up the step's action in a table and runs it.
 */
import './onboarding-checklist.css';
import { useEffect } from 'react';
import { focusComposer, runMenuCommand } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { CloseIcon, StatusMark, TooltipButton } from '#renderer/kit';
import { unlessChanged, useAppStore } from '#renderer/store';
import type { TextKey } from '#shared/texts';

const openProviders = () => useAppStore.getState().setSettingsTab('agent');
const openProject = () => runMenuCommand('openProject');
const openPlugins = () => useAppStore.getState().setPage('plugins');

/**
 * Labels by the step's id. A step whose id is not listed here shows the title it came with.
 */
const LABELS: Record<string, TextKey> = {
  provider: 'onboarding.addProvider',
  secret: 'onboarding.saveKey',
  project: 'onboarding.openProject',
  prompt: 'onboarding.firstPrompt',
  plugin: 'onboarding.loadPlugin',
};

/** The actions of the steps, by the step's action, or its id where it has none. */
const ACTIONS: Record<string, () => unknown> = {
  'settings.providers': openProviders,
  addProvider: openProviders,
  saveKey: openProviders,
  'project.open': openProject,
  openProject,
  'chat.focus': () => focusComposer(),
  'plugins.open': openPlugins,
  loadPlugin: openPlugins,
};

/**
 * Hides the list at once, without waiting for the answer; if the call fails, it still stays hidden
 * in this store. Where no onboarding state has been loaded, none is made up.
 */
function dismiss(): void {
  api.dismissOnboarding().catch(() => {});
  useAppStore.setState(({ onboarding }) => ({
    onboarding: onboarding && { ...onboarding, showChecklist: false },
  }));
}

/** The steps that are left before the first task. */
export function OnboardingChecklist() {
  const { t } = useTranslator();
  const onboarding = useAppStore((state) => state.onboarding);
  const isShown = onboarding?.showChecklist === true;
  // Reads the steps anew whenever the user comes back to this page.
  useEffect(() => {
    if (isShown) {
      // Taken before the request, so that the answer can be weighed against what changed in the
      // store while it was under way. A failed request leaves the steps as they were.
      const before = useAppStore.getState();
      api.getOnboarding().then(
        (onboarding) => useAppStore.setState((now) => unlessChanged({ onboarding }, before, now)),
        () => {},
      );
    }
  }, [isShown]);
  const steps = onboarding?.steps ?? [];
  // An empty list of steps also counts as done, because every() is true for it, so no bare heading
  // appears.
  if (!isShown || steps.every(({ done }) => done)) return null;
  return (
    <section className="onboarding" aria-label={t('onboarding.title')}>
      <header>
        <h2>{t('onboarding.title')}</h2>
        <TooltipButton className="icon-btn" tooltip={t('onboarding.dismiss')} onClick={dismiss}>
          <CloseIcon size={14} />
        </TooltipButton>
      </header>
      {steps.map(({ id, title, done, action = id }) => (
        <button key={id} type="button" disabled={done} onClick={() => ACTIONS[action]?.()}>
          <StatusMark
            status={done ? 'completed' : 'selected'}
            label={LABELS[id] ? t(LABELS[id]) : title}
            showsLabel
          />
        </button>
      ))}
    </section>
  );
}
