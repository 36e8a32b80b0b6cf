/*
 * Shows the start page for a new conversation: mascot, a heading with the project's name, and the
 * composer in its home form with a project button above it.
 */
import { useTranslator } from '#renderer/foundation';
import { HomeMascot } from '#renderer/kit';
import { ChevronDownIcon, FolderIcon } from '../icons.ts';
import { Composer } from './composer.tsx';
import './home.css';
import { Shell } from './shell.tsx';

/**
 * The shell gets no title, so its top bar stays empty and no sidebar row is marked as current.
 */
export function HomeScreen() {
  const { t } = useTranslator();
  return (
    <Shell>
      <div className="home">
        <HomeMascot />
        <h1>{t('chat.emptyTitleInProject', { project: 'harbor-times' })}</h1>
        <Composer
          isHome
          above={
            <button type="button" className="composer-chip-button">
              <FolderIcon size={14} />
              harbor-times
              <ChevronDownIcon size={12} />
            </button>
          }
        />
      </div>
    </Shell>
  );
}
