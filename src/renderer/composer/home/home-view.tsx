import './home.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { HomeMascot } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { ComposerDock } from '../dock/composer-dock.tsx';
import { ProjectChoice } from '../menus/choices.tsx';

/** Where a task begins. */
export function HomeView({ children }: { children?: ReactNode }) {
  const { t } = useTranslator();
  const project = useAppStore((state) => state.workspace?.name);
  return (
    <div className="home" data-testid="home-empty">
      <HomeMascot />
      <h1>{project ? t('chat.emptyTitleInProject', { project }) : t('chat.emptyTitle')}</h1>
      <ProjectChoice />
      <ComposerDock variant="home">{children}</ComposerDock>
    </div>
  );
}
