import { randomUUID } from 'node:crypto';
import { inTime } from '#main/core';
import type { BrowserSessions, Page, ShellWindow, Windows } from '#platform';
import { CodedError, messageOf } from '#shared/errors';
import { TESSARY_NAME } from '#shared/models';
import type { CheckoutOrder, PaymentWindow } from '../contract.ts';
import { AccountError } from '../error.ts';
import { isHarmlessRequest, isPlatformPaymentPage, safePaymentNavigation } from './addresses.ts';
import { paymentForm } from './payment-form.ts';

export interface PaymentWindowOptions {
  windows: Pick<Windows, 'create'>;
  sessions: Pick<BrowserSessions, 'of'>;
  /** The main window. */
  owner(): ShellWindow | null;
}

/** A page that has shown nothing by then counts as one that cannot be loaded. */
const LOAD_TIMEOUT_MS = 60_000;

const unavailable = (message: string) => new AccountError('checkout_unavailable', message);

/** Loads an address. That its page leads on before it has loaded is no failure. */
async function visit(page: Page, address: string): Promise<void> {
  try {
    await page.load(address);
  } catch (error) {
    const isElsewhere = URL.canParse(page.url) && isHarmlessRequest(page.url);
    if (!messageOf(error).includes('ERR_ABORTED') || !isElsewhere) throw error;
  }
}

/** Settles when the first page is there. A form leads on by itself and isn't waited for. */
async function showFirstPage(page: Page, order: CheckoutOrder): Promise<void> {
  const hasForm = Object.keys(order.form).length > 0;
  if (!hasForm) return visit(page, order.url);
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(paymentForm(order))}`;
  const arrived = new Promise<void>((resolve, reject) => {
    page.onNavigated(() => resolve());
    page.onDestroyed(() => reject(new CodedError('TARGET_GONE', 'the page was closed')));
  });
  // Leaving the form for the payment page looks like a load that was cut short.
  page.load(address).catch(() => {});
  await arrived;
}

/**
 * Shows the pages of a payment provider, which may be anybody's. They have no way into the
 * application, and leave nothing behind. That they lead back to the service ends the payment, and
 * says nothing of its success: only the service's own record of the order does.
 */
export function createPaymentWindow(options: PaymentWindowOptions): PaymentWindow {
  let current: ShellWindow | undefined;

  function close(): void {
    current?.close();
    current = undefined;
  }

  function create(parent: ShellWindow): ShellWindow {
    const session = options.sessions.of(`payment-${randomUUID()}`);
    session.setPermissionHandler(() => false);
    session.setDownloadHandler(() => false);
    session.setRequestFilter(isHarmlessRequest);
    const window = options.windows.create({
      title: TESSARY_NAME,
      size: { width: 960, height: 760 },
      show: false,
      parent,
      page: { session },
    });
    const stopWatching = parent.onClosed(() => window.destroy());
    // Storage can be reached through a page only, so it goes before the last one does.
    window.onClose(() => void session.clearStorage().catch(() => {}));
    window.onClosed(() => {
      stopWatching();
      session.setRequestFilter(null);
      if (current === window) current = undefined;
    });
    window.onReadyToShow(() => window.show());
    return window;
  }

  /** Keeps the page to where it may go. `back`: it has led back to the service. */
  function guard({ page }: ShellWindow, back: () => void): void {
    const check = (event: { url: string; isMainFrame: boolean; refuse(): void }) => {
      if (isPlatformPaymentPage(event.url)) {
        event.refuse();
        if (event.isMainFrame) back();
      } else if (!safePaymentNavigation(event.url)) event.refuse();
    };
    page.onWillNavigate(check);
    page.onRedirected(check);
    page.setWindowOpenHandler((address) => {
      if (isPlatformPaymentPage(address)) back();
      else if (safePaymentNavigation(address)) visit(page, address).catch(() => page.close());
      return 'deny';
    });
  }

  return {
    close,
    get isOpen() {
      return current !== undefined;
    },

    async open(order) {
      if (order.state !== 'pending' || !safePaymentNavigation(order.url)) {
        throw unavailable('No pending payment page is available');
      }
      close();
      const parent = options.owner();
      if (!parent || parent.isDestroyed) throw unavailable('Client window is unavailable');
      const window = create(parent);
      current = window;
      guard(window, () => {
        if (window.isDestroyed) return;
        window.close();
        if (!parent.isDestroyed) parent.focus();
      });
      try {
        const shown = showFirstPage(window.page, order).then(() => true);
        if (!(await inTime(shown, LOAD_TIMEOUT_MS))) {
          throw unavailable('The payment page took too long');
        }
        // A form leaves nothing to see until the payment page answers, which may take long.
        window.show();
      } catch {
        // The user is back already, or has closed it, or another order has taken its place.
        if (window.isDestroyed) return;
        window.close();
        throw unavailable('account.paymentPageUnavailable');
      }
    },
  };
}
