import type { Connection, ProtocolSession } from './connection.ts';

/** A page that the browser has made and holds back until it is told to run. */
export interface NewTarget {
  id: string;
  /** The browser's name for the profile. */
  contextId: string | undefined;
  session: ProtocolSession;
}

/** What happens to a page, told by the browser. */
export interface TargetWatcher {
  crashed?(reason: string, exitCode: number): void;
  destroyed(): void;
}

/** The pages of a running browser. */
export class Targets {
  readonly #connection: Connection;
  readonly browser: ProtocolSession;
  readonly #expected = new Map<string, (target: NewTarget) => void>();
  readonly #watchers = new Map<string, TargetWatcher>();

  /** `onUnexpected` hears of pages that nobody here has asked for. */
  constructor(connection: Connection, onUnexpected: (target: NewTarget) => void) {
    const { browser } = connection;
    this.#connection = connection;
    this.browser = browser;
    const filter = [{ type: 'page' }];
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      // Another session with a page that is known.
      if (this.#watchers.has(targetInfo.targetId)) return;
      const target = {
        id: targetInfo.targetId,
        contextId: targetInfo.browserContextId,
        session: connection.session(sessionId),
      };
      const take = this.#expected.get(targetInfo.url) ?? onUnexpected;
      this.#expected.delete(targetInfo.url);
      take(target);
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

  /** The next page that opens with this address. `take` is called before anything else happens. */
  expect(address: string, take: (target: NewTarget) => void): Promise<NewTarget> {
    return new Promise((resolve) =>
      this.#expected.set(address, (target) => {
        take(target);
        resolve(target);
      }),
    );
  }

  /** A page that came too late is unexpected. */
  giveUp(address: string): void {
    this.#expected.delete(address);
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
