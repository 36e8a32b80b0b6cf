import type { Page, PageDebugger } from '../../contract/pages.ts';
import { Emitter } from '../../support/emitter.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { Targets } from '../browser/targets.ts';

/** The page as the browser's tools reach it. */
export interface ToolTarget {
  id: string;
  targets: Targets;
}

/** The developer tools, in a window of their own. */
export class DevTools implements Readonly<Page['devTools']> {
  readonly #target: Promise<ToolTarget>;
  #tools: Promise<string | undefined> | undefined;

  constructor(target: Promise<ToolTarget>) {
    this.#target = target;
  }

  get isOpen(): boolean {
    return this.#tools !== undefined;
  }

  open(): void {
    if (this.#tools) return;
    const closed = () => {
      this.#tools = undefined;
    };
    this.#tools = this.#target
      .then(({ id, targets }) => targets.openDevTools(id, closed))
      .catch(() => {
        closed();
        return undefined;
      });
  }

  async close(): Promise<void> {
    const tools = await this.#tools;
    if (tools) (await this.#target).targets.close(tools);
  }
}

/** The page tells of a press a moment after it. */
const PRESS_IS_TOLD_MS = 500;

/** The debugging protocol in a session of its own, so that nothing of the layer's is disturbed. */
export class ProtocolDebugger implements PageDebugger {
  readonly #target: Promise<ToolTarget>;
  readonly #used: () => void;
  readonly #message = new Emitter<{ method: string; params: unknown }>();
  readonly onMessage = this.#message.event;
  #session: ProtocolSession | undefined;
  #attaching: Promise<ProtocolSession> | undefined;
  #pressing = 0;
  #pressedAt = 0;
  #unfocus: NodeJS.Timeout | undefined;

  /** `used` is called when a command begins, and when it has ended. */
  constructor(target: Promise<ToolTarget>, used: () => void) {
    this.#target = target;
    this.#used = used;
  }

  get isAttached(): boolean {
    return this.#session !== undefined;
  }

  /** Whether what the page tells of a press is about one that came through the protocol. */
  get isPressing(): boolean {
    return this.#pressing > 0 || Date.now() - this.#pressedAt < PRESS_IS_TOLD_MS;
  }

  async attach(): Promise<void> {
    this.#attaching ??= this.#open();
    try {
      this.#session = await this.#attaching;
    } finally {
      this.#attaching = undefined;
    }
  }

  detach(): void {
    const session = this.#session;
    this.#session = undefined;
    if (session) this.#target.then(({ targets }) => targets.detach(session));
  }

  async send(method: string, params?: object): Promise<unknown> {
    this.#used();
    if (!this.#session) await this.attach();
    try {
      if (method === 'Input.dispatchMouseEvent') return await this.#press(method, params);
      return await this.#session?.sendAny(method, params);
    } finally {
      this.#used();
    }
  }

  async #press(method: string, params?: object): Promise<unknown> {
    this.#pressing += 1;
    clearTimeout(this.#unfocus);
    try {
      // In a page that nobody sees, the browser would answer seconds later, and press nothing.
      this.#emulateFocus(true);
      return await this.#session?.sendAny(method, params);
    } finally {
      this.#pressing -= 1;
      this.#pressedAt = Date.now();
      this.#unfocus = setTimeout(() => this.#emulateFocus(false), PRESS_IS_TOLD_MS).unref();
    }
  }

  #emulateFocus(enabled: boolean): void {
    this.#session?.sendAny('Emulation.setFocusEmulationEnabled', { enabled }).catch(() => {});
  }

  async #open(): Promise<ProtocolSession> {
    if (this.#session) return this.#session;
    const { id, targets } = await this.#target;
    const session = await targets.attach(id);
    session.onAny((method, params) => this.#message.emit({ method, params }));
    session.onEnded(() => {
      if (this.#session === session) this.#session = undefined;
    });
    return session;
  }
}
