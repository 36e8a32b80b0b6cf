/*
 * Lets the main window play videos through a URL scheme of their own and save them. A page asks
 * for a source, loads the URL through the scheme handler, and later releases it. Previews are also
 * cleared when a page that asked for one loads something else or is destroyed, as it may then no
 * longer send its releases.
 */
import { dialogOwner, type IpcRegistrar, type MainWindowState } from '#main/core';
import type { Dialogs, Page, UrlSchemes } from '#platform';
import { VIDEO_SCHEME, VideoPreviewService } from './files/video-previews.ts';

export interface VideoPreviewIpcOptions {
  registrar: Pick<IpcRegistrar, 'handleWithEvent' | 'assertMainWindowSender'>;
  dialogs: Pick<Dialogs, 'save'>;
  schemes: Pick<UrlSchemes, 'handle'>;
  state: Pick<MainWindowState, 'mainWindow'>;
}

/** Plays videos of the disk in the conversation. */
export function registerVideoPreviewIpc(
  { registrar, dialogs, schemes, state }: VideoPreviewIpcOptions,
  resolvePath: (path: string) => Promise<string | undefined>,
): void {
  const previews = new VideoPreviewService({
    resolvePath,
    chooseSavePath: (name) => dialogs.save({ defaultPath: name }, dialogOwner(state)),
  });
  schemes.handle(VIDEO_SCHEME, (request) => previews.respond(request));

  // Held weakly, so this set does not keep a closed page in memory. Without it, a page would gain
  // another pair of listeners with each video it asks for.
  const watched = new WeakSet<Page>();
  const watch = (page: Page) => {
    if (watched.has(page)) return;
    watched.add(page);
    page.onNavigationStarted(({ isMainFrame, isInPage }) => {
      // A navigation in a subframe or within the page leaves the conversation standing, so its
      // videos must go on playing.
      if (isMainFrame && !isInPage) previews.clear();
    });
    page.onDestroyed(() => previews.clear());
  };

  registrar.handleWithEvent('fsVideoSource', (sender, { path }) => {
    // Comes first, so that a sender it throws for is neither watched nor given a preview.
    registrar.assertMainWindowSender(sender);
    watch(sender.page);
    return previews.acquire(String(path ?? ''));
  });
  registrar.handleWithEvent('fsVideoRelease', (sender, { url }) => {
    registrar.assertMainWindowSender(sender);
    previews.release(url);
    return { ok: true };
  });
  registrar.handleWithEvent('fsVideoSave', (sender, { url }) => {
    registrar.assertMainWindowSender(sender);
    return previews.save(url);
  });
}
