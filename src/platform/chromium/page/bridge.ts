import process from 'node:process';
import type { Protocol } from 'devtools-protocol';
import { createCopies } from '#shared/copies';
import { messageOf } from '#shared/errors';
import type { KeyCombination, PageOptions, RequestSender } from '../../contract/pages.ts';
import type { RequestTable } from '../../support/page-requests.ts';
import type { ProtocolSession } from '../browser/connection.ts';
import {
  type ChunkedSender,
  createChunkedSender,
  createChunkReader,
} from './scripts/chunked-sender.ts';
import { keyName } from './scripts/key-name.ts';
import type { MessageToPage, PageMessage, PageNews } from './scripts/messages.ts';
import type { PageScriptOptions } from './scripts/page-script.ts';
import {
  frameScriptSource,
  pageScriptSource,
  relaySource,
  withoutPeersSource,
} from './scripts/scripts.ts';

type CallFrame = Protocol.Debugger.CallFrame;

const WORLD = 'shell';
const BINDING = 'shellSend';
const FRAME_BINDING = 'shellFrameSend';
const RECEIVER = 'shellReceive';
const QUESTION = 'shellQuestion';

const copies = createCopies();

/** A document that said hello. Told apart by identity: the numbers of worlds come again. */
interface PageDocument {
  /** The isolated world in which the page script runs. */
  readonly world: number;
}

/** How the page's window looks and behaves, as far as the page has a part in it. */
export type PageAppearance = Pick<PageScriptOptions, 'canBeClosed' | 'title' | 'frame'>;

export interface PageBridgeOptions {
  requests: RequestTable;
  sender: RequestSender;
  /** The source of the bridge script. */
  script: string | undefined;
  options: PageOptions;
  appearance(): PageAppearance;
  /** A secret of the page script, out of reach of the page's own scripts. */
  secret: string;
  onMessage(message: PageNews): void;
  /** A session has begun that hears of some of the page's frames. */
  onSession(session: ProtocolSession): void;
}

/**
 * The main process's end of the way to a page. Each document that loads says hello; what was meant
 * for the one before it is dropped.
 */
export class PageBridge {
  readonly #options: PageBridgeOptions;
  #session: ProtocolSession | undefined;
  #document: PageDocument | undefined;
  #read = createChunkReader((text) => this.#receive(text));
  /** The world that speaks. */
  #world = 0;
  #sender = this.#createSender();
  /** The page has taken in what was written last, and drawn what comes of it. */
  #taken: Promise<unknown> = Promise.resolve();
  #asksForKeys = false;
  #reserved: readonly KeyCombination[] = [];
  #isStretched = false;
  #isNewProcess = false;

  constructor(options: PageBridgeOptions) {
    this.#options = options;
  }

  /** Settles when every document that loads from then on will have its end of the bridge. */
  async attach(session: ProtocolSession): Promise<void> {
    this.#session = session;
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      this.#world = executionContextId;
      this.#read(payload);
    });
    session.on('Runtime.executionContextsCleared', () => {
      // The document that goes away may have left half a message.
      this.#read = createChunkReader((text) => this.#receive(text));
    });
    const { script, options, appearance, secret } = this.#options;
    session.on('Debugger.paused', ({ callFrames }) => this.#answerQuestion(session, callFrames[0]));
    const source = pageScriptSource(
      {
        platform: process.platform,
        arguments: options.arguments ?? [],
        binding: BINDING,
        receiver: RECEIVER,
        question: QUESTION,
        secret,
        ...appearance(),
      },
      script,
    );
    this.#hearQuestions();
    this.#equipFrames(session);
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: WORLD });
    // The page is held back, but its first document may be there already: it gets them at once.
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: relaySource,
      runImmediately: true,
    });
    await session.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      worldName: WORLD,
      runImmediately: true,
    });
  }

  /** Frames of other sites have a process and a session of their own. */
  #equipFrames(session: ProtocolSession): void {
    const { options, secret, onSession } = this.#options;
    onSession(session);
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === FRAME_BINDING) this.#hearFrame(JSON.parse(payload));
    });
    this.#forgetLogged(session);
    session.post('Runtime.enable');
    session.post('Runtime.addBinding', { name: FRAME_BINDING, executionContextName: WORLD });
    if (options.site) {
      session.post('Page.addScriptToEvaluateOnNewDocument', {
        source: withoutPeersSource,
        runImmediately: true,
      });
    }
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: frameScriptSource({
        platform: process.platform,
        frameBinding: FRAME_BINDING,
        secret,
      }),
      worldName: WORLD,
      runImmediately: true,
    });
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = session.other(sessionId);
      frame.post('Page.enable');
      this.#equipFrames(frame);
      frame.post('Runtime.runIfWaitingForDebugger');
    });
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      // Nobody presses anything in the first moment. What a site may not have is taken away before.
      waitForDebuggerOnStart: options.site !== undefined,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  }

  /** A frame may come from anybody: it speaks of what its user presses, and of nothing else. */
  #hearFrame(message: PageNews): void {
    const [kind] = message;
    if (kind === 'touch' || kind === 'press' || kind === 'open') this.#options.onMessage(message);
  }

  /** The process behind the page has ended. What was said to it is not known to the next one. */
  processEnded(): void {
    this.forget();
    this.#isNewProcess = true;
  }

  push(channel: string, payload: unknown): void {
    this.#post(this.#document, ['push', channel, payload]);
  }

  notify(id: number, title: string, body: string): void {
    this.#post(this.#document, ['notify', id, title, body]);
  }

  unnotify(id: number): void {
    this.#post(this.#document, ['unnotify', id]);
  }

  setAsksForKeys(asked: boolean): void {
    if (asked === this.#asksForKeys) return;
    this.#asksForKeys = asked;
    this.#post(this.#document, ['keys', asked]);
  }

  reserveKeys(keys: readonly KeyCombination[]): void {
    this.#reserved = keys;
    this.#post(this.#document, ['reserved', keys.map(keyName)]);
  }

  reserves(key: KeyCombination): boolean {
    return this.#reserved.some((reserved) => keyName(reserved) === keyName(key));
  }

  setStretched(stretched: boolean): void {
    if (stretched === this.#isStretched) return;
    this.#isStretched = stretched;
    this.#post(this.#document, ['stretched', stretched]);
  }

  /** The document is going away. */
  forget(): void {
    this.#document = undefined;
    this.#sender.clear();
    // The next document waits for nothing that this one has left.
    this.#sender = this.#createSender();
  }

  /** A page that is behind gets all that has come meanwhile in one go, and draws it once. */
  #createSender(): ChunkedSender {
    const next = (go: () => void) => void this.#taken.then(go);
    return createChunkedSender((piece) => this.#write(piece), next, true);
  }

  #receive(text: string): void {
    for (const message of copies.decode(text) as PageMessage[]) {
      if (message[0] === 'hello') {
        this.forget();
        this.#document = { world: this.#world };
        if (this.#isNewProcess) {
          // The browser takes the debugger for switched on, and would leave it at that.
          this.#session?.post('Debugger.disable');
          this.#hearQuestions();
        }
        this.#isNewProcess = false;
        this.#touch();
        if (this.#asksForKeys) this.#post(this.#document, ['keys', true]);
        if (this.#reserved.length > 0) this.reserveKeys(this.#reserved);
        if (this.#isStretched) this.#post(this.#document, ['stretched', true]);
      } else if (message[0] === 'request') this.#answer(message[1], message[2], message[3]);
      else if (message[0] === 'send') {
        this.#options.requests.message(this.#options.sender, message[1], message[2]);
      } else this.#options.onMessage(message);
    }
  }

  async #answer(id: number, channel: string, args: unknown[]): Promise<void> {
    const { requests, sender } = this.#options;
    const document = this.#document;
    try {
      this.#post(document, ['answer', id, await requests.request(sender, channel, args)]);
    } catch (error) {
      this.#post(document, ['failure', id, messageOf(error)]);
    }
  }

  /** The session keeps whatever the page writes to its console, until it is told to let go. */
  #forgetLogged(session: ProtocolSession): void {
    let count = 0;
    session.on('Runtime.consoleAPICalled', () => {
      count += 1;
      if (count % 100 === 0) {
        session.post('Runtime.releaseObjectGroup', { objectGroup: 'console' });
      }
    });
  }

  /**
   * A page that nobody has touched would be closed without a question. Only the application's own
   * pages are: a touch also lets a page fill the screen and write to the clipboard.
   */
  #touch(): void {
    const { script, appearance } = this.#options;
    if (script === undefined || !appearance().canBeClosed) return;
    this.#session?.post('Runtime.evaluate', { expression: '0', userGesture: true });
  }

  /** Lets the page stand still when it asks for the path of a file. */
  #hearQuestions(): void {
    if (this.#options.script === undefined) return;
    this.#session?.post('Debugger.enable', { maxScriptsCacheSize: 0 });
    this.#session?.post('DOM.enable');
  }

  /** The page stands still for the path of a file, or for a statement of its own. */
  async #answerQuestion(session: ProtocolSession, frame: CallFrame | undefined): Promise<void> {
    const ask = async (expression: string) => {
      const callFrameId = frame?.callFrameId ?? '';
      const answer = await session.send('Debugger.evaluateOnCallFrame', {
        callFrameId,
        expression,
      });
      return answer.result;
    };
    try {
      const { objectId } = await ask(`globalThis.${QUESTION}?.file`);
      if (!objectId) return;
      const { path } = await session.send('DOM.getFileInfo', { objectId });
      await ask(`${QUESTION}.path = ${JSON.stringify(path)}`);
    } catch {
      // A file that the page has made itself lies nowhere.
    } finally {
      session.post('Debugger.resume');
    }
  }

  #post(document: PageDocument | undefined, message: MessageToPage): void {
    if (!document || document !== this.#document) return;
    this.#sender.post(copies.encode(message));
  }

  #write(piece: string): void {
    if (!this.#document) return;
    const taken = this.#session?.send('Runtime.evaluate', {
      expression: `${RECEIVER}(${JSON.stringify(piece)})`,
      contextId: this.#document.world,
      silent: true,
    });
    // A document that has gone takes nothing.
    this.#taken = taken?.catch(() => {}) ?? Promise.resolve();
  }
}
