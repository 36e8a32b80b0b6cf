import process from 'node:process';

export interface BrowserLook {
  headless: boolean;
  locale: string;
  /** The display of a browser that has none. */
  screen: { width: number; height: number };
}

/** Features of a browser that an application's windows have no use for. */
const FEATURES_OFF = [
  // A document that came back from there would not say hello again.
  'BackForwardCache',
  // Once it has taken a profile down with its last window, the browser crashes as it ends.
  'DestroyProfileOnBrowserClose',
  'Translate',
  // A window that floats over all others, with whatever a page puts into it.
  'DocumentPictureInPictureAPI',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  // Pages of the browser's own that it would load with every window.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'PreloadTopChromeWebUI',
];

const FEATURES_ON = [
  // The browser crashes, with all windows, where a page's server leads a frame to another program:
  // it can't show within the page's own process that it has refused that.
  'IsolateSubframeErrorPages',
];

const isRoot = () => process.getuid?.() === 0;

/** The browser refuses to run as root with its sandbox, and warns of what it cannot do without. */
export const rootSwitches = (): string[] => (isRoot() ? ['--no-sandbox', '--test-type'] : []);

export function browserSwitches({ headless, locale, screen }: BrowserLook): string[] {
  return [
    '--remote-debugging-pipe',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-component-update',
    '--disable-background-networking',
    '--disable-domain-reliability',
    '--disable-sync',
    '--disable-search-engine-choice-screen',
    '--disable-session-crashed-bubble',
    '--hide-crash-restore-bubble',
    // A page that nobody could reach would be on its way again before it has told why.
    '--disable-auto-reload',
    // A page that hangs is the application's own affair; nobody else may ask about it.
    '--disable-hang-monitor',
    // What a page stores is written within a second. The browser would take 5 s, and later a minute,
    // and has no time for it when a logout ends it.
    '--enable-aggressive-domstorage-flushing',
    '--noerrdialogs',
    '--no-pings',
    '--metrics-recording-only',
    `--disable-features=${FEATURES_OFF.join(',')}`,
    `--enable-features=${FEATURES_ON.join(',')}`,
    // The system's key ring would ask for its password before the first window shows.
    '--password-store=basic',
    '--use-mock-keychain',
    `--lang=${locale}`,
    ...rootSwitches(),
    ...(headless ? ['--headless=new', `--screen-info={${screen.width}x${screen.height}}`] : []),
  ];
}
