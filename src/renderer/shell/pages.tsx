import { type ComponentType, lazy, Suspense } from 'react';
import { CrashBoundary, lazyPart, RoutePending } from '#renderer/kit';
import { type Page, useAppStore } from '#renderer/store';

/** The pages that can lie over the chat, each fetched when it is first shown. */
const PAGES: Record<Exclude<Page, 'chat' | 'settings'>, ComponentType> = {
  plugins: lazy(async () => ({ default: (await import('#renderer/plugins')).PluginsPage })),
  pulls: lazy(async () => ({ default: (await import('#renderer/pulls')).PullRequestsPage })),
  scheduled: lazy(async () => ({
    default: (await import('#renderer/scheduled')).ScheduledPage,
  })),
};

export const SettingsPage = lazyPart(async () => (await import('#renderer/settings')).SettingsPage);

function Route({ component: Component }: { component: ComponentType }) {
  return (
    <CrashBoundary>
      <Suspense fallback={<RoutePending />}>
        <Component />
      </Suspense>
    </CrashBoundary>
  );
}

/** The page beside the sidebar, unless that is the chat. */
export function MainPage() {
  const page = useAppStore((state) => state.page);
  if (page === 'chat' || page === 'settings') return null;
  return (
    <div className="main-page">
      <Route key={page} component={PAGES[page]} />
    </div>
  );
}

/** Takes the whole window: the settings have a navigation of their own. */
export function WholePage() {
  const isShown = useAppStore((state) => state.page === 'settings');
  return (
    isShown && (
      <div className="whole-page">
        <Route component={SettingsPage} />
      </div>
    )
  );
}
