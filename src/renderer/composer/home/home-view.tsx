import './home-view.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { HomeMascot } from '#renderer/kit';
import { projectDisplayName, sameFolder, useAppStore } from '#renderer/store';
import { ComposerDock } from '../dock/composer-dock.tsx';
import { OnboardingChecklist } from './onboarding-checklist.tsx';
import { HomeProjectSwitcher } from './project-switcher.tsx';

/** The project or space that the next prompt works in, as the heading names it. */
function useHome() {
  const workspace = useAppStore((state) => state.workspace);
  const session = useAppStore(({ sessions, activeSessionId }) =>
    sessions.find(({ id }) => id === activeSessionId),
  );
  const path = (session ? session.projectPath : workspace?.path)?.trim();
  // The folder of a session on another machine is not known here.
  const isTemporary = session !== undefined && session.machine === undefined;
  if (!path) return { kind: isTemporary ? 'temporary' : 'empty' } as const;
  const isOpen = sameFolder(workspace?.path, path);
  const name = projectDisplayName(path, isOpen ? workspace?.name : undefined);
  return { kind: 'project', path, name } as const;
}

export interface HomeViewProps {
  /** Steps that come before the first task, shown below the heading. */
  guidance?: ReactNode;
  /** Passed on to the dock of the composer. */
  children?: ReactNode;
}

/** The page on which a task begins. */
export function HomeView({ guidance, children }: HomeViewProps) {
  const { t, pieces } = useTranslator();
  const home = useHome();
  return (
    <div className="home" data-testid="home-empty" data-home-session-kind={home.kind}>
      <div className="home-icon" data-testid="home-icon">
        <HomeMascot />
      </div>
      <h1>
        {home.kind === 'project'
          ? pieces('chat.emptyTitleInProject', { project: home.name }).map(({ text, value }) =>
              value ? <HomeProjectSwitcher key={text} name={home.name} path={home.path} /> : text,
            )
          : t(home.kind === 'empty' ? 'chat.emptyTitle' : 'chat.emptyTitleTemporary')}
      </h1>
      {guidance}
      <OnboardingChecklist />
      <ComposerDock variant="home">{children}</ComposerDock>
    </div>
  );
}
