import type { Page, PageOptions, ShellWindow } from '#platform';
import { LOCALE_ARGUMENT_PREFIX, SERVICE_ARGUMENT_PREFIX } from '#shared/app';
import { TESSARY_ORIGIN } from '#shared/models';

/** The application's own page, which the main window and the launcher both show. */
export interface RendererPage {
  /** The script that makes the window bridge. */
  bridge: string;
  /** The packaged start page. */
  file: string;
  /** While the page is worked on: where its development server shows it instead. */
  developmentAddress?: string | undefined;
}

export const bridgeOptions = ({ bridge }: RendererPage, locale: string): PageOptions => ({
  bridge: { path: bridge },
  arguments: [`${LOCALE_ARGUMENT_PREFIX}${locale}`, `${SERVICE_ARGUMENT_PREFIX}${TESSARY_ORIGIN}`],
});

/** Settles when the page has loaded. */
export function loadRendererPage(
  page: Page,
  { file, developmentAddress }: RendererPage,
  query: Record<string, string> = {},
): Promise<void> {
  if (!developmentAddress) return page.loadFile(file, query);
  const address = new URL(developmentAddress);
  for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
  return page.load(address.href);
}

export interface PageRuleOptions {
  window: ShellWindow;
  renderer: RendererPage;
  /** Opens an allowed address in the system's browser, and fails for any other. */
  safeOpenExternal(url: string): Promise<void>;
  blocked?(url: string): void;
}

/** Links leave the application, and the page stays where it is. */
export function applyPageRules({
  window,
  renderer: { developmentAddress },
  safeOpenExternal,
  blocked,
}: PageRuleOptions): void {
  const { page } = window;
  page.setWindowOpenHandler((address) => {
    // A refusal is logged where it is decided.
    safeOpenExternal(address).catch(() => {});
    return 'deny';
  });
  page.onWillNavigate(({ url, refuse }) => {
    // The developer tools load the page anew.
    if (url === page.url) return;
    if (developmentAddress && url.startsWith(developmentAddress)) return;
    refuse();
    blocked?.(url);
  });
  window.onSystemMenu(({ refuse }) => refuse());
}
