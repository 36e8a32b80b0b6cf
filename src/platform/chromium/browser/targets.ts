import type { Connection, ProtocolSession } from './connection.ts';

/** A page that the browser has made and holds back until it is told to run. */
export interface NewTarget {
  id: string;
  /**
   * The browser's name for a context that the protocol has made. Profiles have none that every browser
   * takes: what is asked without a name concerns the profile that was used last, which is that of the
   * page that has just opened.
   */
  contextId?: string | undefined;
  session: ProtocolSession;
}

/** A page that the browser has opened by itself, for a page or for the system. */
export interface UnexpectedPage extends NewTarget {
  address: string;
  /** The frame of the page that has opened it, and stands still until it runs. */
  opener: string | undefined;
}

/** Hears from the browser what happens to a page. */
export interface TargetWatcher {
  crashed?(reason: string, exitCode: number): void;
  destroyed(): void;
}

/** Reduces an address to the part that the browser leaves as it was written. */
function placeOf(address: string): string {
  if (!URL.canParse(address)) return address;
  const { protocol, host } = new URL(address);
  return protocol + host;
}

/** The pages of a running browser. */
export class Targets {
  readonly #connection: Connection;
  readonly browser: ProtocolSession;
  #expected: { place: string; take(target: NewTarget): void } | undefined;
  readonly #watchers = new Map<string, TargetWatcher>();

  /** `onUnexpected` hears of pages that nobody here has asked for. */
  constructor(connection: Connection, onUnexpected: (page: UnexpectedPage) => void) {
    const { browser } = connection;
    this.#connection = connection;
    this.browser = browser;
    const filter = [{ type: 'page' }];
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      // Another session with a page that is known.
      if (this.#watchers.has(targetInfo.targetId)) return;
      const target = {
        id: targetInfo.targetId,
        session: connection.session(sessionId),
      };
      const expected = this.#expected;
      if (targetInfo.openerId || expected?.place !== placeOf(targetInfo.url)) {
        const { url: address, openerId, openerFrameId } = targetInfo;
        onUnexpected({ ...target, address, opener: openerFrameId ?? openerId });
        return;
      }
      this.#expected = undefined;
      expected.take(target);
    });
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#watchers.get(targetId)?.crashed?.(status, errorCode),
    );
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      const watcher = this.#watchers.get(targetId);
      this.#watchers.delete(targetId);
      watcher?.destroyed();
    });
    // The developer tools are none of the pages, but their end matters too.
    browser.post('Target.setDiscoverTargets', {
      discover: true,
      filter: [...filter, { type: 'other' }],
    });
    browser.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  /**
   * The page that opens next, with this address; one is expected at a time. `take` is called before
   * anything else happens.
   */
  expect(address: string, take: (target: NewTarget) => void): Promise<NewTarget> {
    return new Promise((resolve) => {
      this.#expected = {
        place: placeOf(address),
        take(target) {
          take(target);
          resolve(target);
        },
      };
    });
  }

  /** A page that comes now is too late. */
  giveUp(): void {
    this.#expected = undefined;
  }

  watch(targetId: string, watcher: TargetWatcher): void {
    this.#watchers.set(targetId, watcher);
  }

  /** Answers the target of the tools' own window. */
  async openDevTools(targetId: string, closed: () => void): Promise<string> {
    const tools = await this.browser.send('Target.openDevTools', { targetId });
    this.watch(tools.targetId, { destroyed: closed });
    return tools.targetId;
  }

  /** Another session with a page, beside the one that it came with. */
  async attach(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return this.#connection.session(sessionId);
  }

  detach(session: ProtocolSession): void {
    this.browser.post('Target.detachFromTarget', { sessionId: session.id });
  }

  close(targetId: string): void {
    this.browser.post('Target.closeTarget', { targetId });
  }
}
