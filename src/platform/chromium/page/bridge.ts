import process from 'node:process';
import { messageOf } from '#shared/errors';
import type { PageOptions, RequestSender } from '../../contract/pages.ts';
import { createCopies } from '../../support/copies.ts';
import type { RequestTable } from '../../support/page-requests.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import type { HostMessage, PageMessage } from './scripts/agent.ts';
import { agentSource, relaySource } from './scripts/scripts.ts';

const WORLD = 'shell';
const BINDING = 'shellSend';
const RECEIVER = 'shellReceive';

const copies = createCopies();

export interface PageBridgeOptions {
  requests: RequestTable;
  sender: RequestSender;
  /** The source of the bridge script. */
  script: string | undefined;
  options: PageOptions;
  onWindowMessage(message: PageMessage): void;
}

/**
 * The main process's end of the way to a page. Each document that loads says hello; what was meant
 * for the one before it is dropped.
 */
export class PageBridge {
  readonly #options: PageBridgeOptions;
  #session: ProtocolSession | undefined;
  /** The world of the agent in the present document. */
  #world: number | undefined;
  #outbox: string[] = [];

  constructor(options: PageBridgeOptions) {
    this.#options = options;
  }

  /** Settles when every document that loads from then on will have its end of the bridge. */
  async attach(session: ProtocolSession): Promise<void> {
    this.#session = session;
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) this.#receive(payload, executionContextId);
    });
    const { script, options } = this.#options;
    const agent = agentSource(
      {
        platform: process.platform,
        arguments: options.arguments ?? [],
        binding: BINDING,
        receiver: RECEIVER,
      },
      script,
    );
    session.post('Runtime.enable');
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: WORLD });
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: relaySource });
    await session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: agent,
      worldName: WORLD,
    });
  }

  push(channel: string, payload: unknown): void {
    this.#post(this.#world, ['push', channel, payload]);
  }

  /** The document is going away. */
  forget(): void {
    this.#world = undefined;
    this.#outbox = [];
  }

  #receive(payload: string, world: number): void {
    for (const message of copies.decode(payload) as PageMessage[]) {
      if (message[0] === 'hello') {
        this.forget();
        this.#world = world;
      } else if (message[0] === 'request') this.#answer(world, message[1], message[2], message[3]);
      else if (message[0] === 'send') {
        this.#options.requests.message(this.#options.sender, message[1], message[2]);
      } else this.#options.onWindowMessage(message);
    }
  }

  async #answer(world: number, id: number, channel: string, args: unknown[]): Promise<void> {
    const { requests, sender } = this.#options;
    try {
      this.#post(world, ['answer', id, await requests.request(sender, channel, args)]);
    } catch (error) {
      this.#post(world, ['failure', id, messageOf(error)]);
    }
  }

  #post(world: number | undefined, message: HostMessage): void {
    if (world === undefined || world !== this.#world) return;
    if (this.#outbox.push(copies.encode(message)) > 1) return;
    queueMicrotask(() => this.#flush());
  }

  #flush(): void {
    if (this.#outbox.length === 0) return;
    const text = JSON.stringify(`[${this.#outbox.join(',')}]`);
    this.#outbox = [];
    this.#session?.post('Runtime.evaluate', {
      expression: `${RECEIVER}(${text})`,
      contextId: this.#world,
      silent: true,
    });
  }
}
