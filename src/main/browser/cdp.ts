import { inTime } from '#main/core';
import type { Page, PageQuestion } from '#platform';
import { CodedError } from '#shared/errors';
import { record, recordsOf } from '#shared/values';
import { type BrowserConsoleMessage, createConsoleLog } from './console-log.ts';
import type { Marks } from './marks.ts';
import { type FrameTree, flattenAxTree } from './page-tree.ts';

export interface BrowserSnapshot {
  /** An element a line, each with a mark for `click` and `fill`. */
  tree: string;
  url: string;
  title: string;
}

export interface BrowserScreenshot {
  mimeType: 'image/jpeg';
  /** In base64. */
  data: string;
}

/** Reads and works one page by the browser's debugging protocol. */
export interface BrowserCdp {
  /** Hears the console from now on. Everything else does this by itself. */
  attach(): Promise<void>;
  detach(): void;
  snapshot(): Promise<BrowserSnapshot>;
  screenshot(options: { fullPage: boolean }): Promise<BrowserScreenshot>;
  /** The name that the user knows an element by; empty when it has none. */
  nameOf(uid: string): string;
  click(uid: string): Promise<void>;
  fill(uid: string, text: string): Promise<void>;
  /** Long values are cut. */
  evaluate(expression: string): Promise<unknown>;
  console(limit: number | undefined): Promise<BrowserConsoleMessage[]>;
  /** One of the few commands that are open to plugins. */
  command(method: string, params: unknown): Promise<unknown>;
}

/** Commands open to plugins. None reaches cookies, storage, the network or other pages. */
const BROWSER_CDP_ALLOWLIST: ReadonlySet<string> = new Set([
  'Page.enable',
  'Page.reload',
  'Page.captureScreenshot',
  'Page.getLayoutMetrics',
  'Page.bringToFront',
  'DOM.enable',
  'DOM.getDocument',
  'DOM.querySelector',
  'DOM.querySelectorAll',
  'DOM.getBoxModel',
  'DOM.describeNode',
  'DOM.scrollIntoViewIfNeeded',
  'DOM.getOuterHTML',
  'DOM.getAttributes',
  'Runtime.enable',
  'Runtime.evaluate',
  'Runtime.callFunctionOn',
  'Runtime.getProperties',
  'Runtime.awaitPromise',
  'Input.dispatchMouseEvent',
  'Input.dispatchKeyEvent',
  'Input.insertText',
  'Accessibility.enable',
  'Accessibility.getFullAXTree',
  'Accessibility.getPartialAXTree',
  'Console.enable',
]);

const MAX_EVALUATE_CHARS = 64 * 1024;
const SCREENSHOT_MAX_WIDTH = 1280;
/** In pixels of the page: some pages have no end. */
const MAX_PICTURE_HEIGHT = 8_000;
const PATIENCE_MS = 20_000;
const SCRIPT_MS = 15_000;
/** What the page does for so long after a click may come of it. */
const AFTER_CLICK_MS = 2_000;

/**
 * Runs in the page, and answers why a field can't be filled. Frameworks replace `value` on their
 * fields, and would not notice a change.
 */
const FILL = `function (text) {
  if (this.disabled || this.readOnly) return 'takes no text now';
  if (/^(checkbox|radio)$/.test(this.type)) return 'is chosen by a click';
  const isList = this.localName === 'select';
  const isMeant = ({ label, value }) => label === text || value === text;
  const option = isList && [...this.options].find(isMeant);
  if (isList && !option) return 'has no such option';
  this.focus();
  if (option) option.selected = true;
  else if ('value' in this) {
    const own = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(this), 'value');
    if (own?.set) own.set.call(this, text);
    else this.value = text;
  } else this.textContent = text;
  this.dispatchEvent(new Event('input', { bubbles: true }));
  if ('value' in this) this.dispatchEvent(new Event('change', { bubbles: true }));
}`;

const failure = (code: string, message: string) => new CodedError(code, message);

export function createBrowserCdp(page: Page, marks: Marks): BrowserCdp {
  const { debugger: protocol } = page;
  const messages = createConsoleLog();
  let attaching: Promise<void> | undefined;
  /** Calls that wait for the page. */
  let busy = 0;
  /** When something was last done in the page, and not only read. */
  let workedAt = 0;

  /**
   * While the agent works in a page, nobody else answers what it asks its user. A page that guards the
   * user's words is left only for what the agent does.
   */
  function answer({ type, message }: PageQuestion, mayLeave = false): void {
    const accept = type === 'alert' || (type === 'beforeunload' && mayLeave);
    messages.note('dialog', `${type}: ${message} (${accept ? 'accepted' : 'dismissed'})`);
    page.answer(accept);
  }

  protocol.onMessage(({ method, params }) => {
    messages.hear(method, params);
    if (method !== 'Page.fileChooserOpened') return;
    messages.note('error', 'The page asked for a file. Only the user can choose one.');
  });
  page.onQuestion((question) => {
    const isOfClick = question.type === 'beforeunload' && Date.now() - workedAt < AFTER_CLICK_MS;
    if (busy > 0 || isOfClick) answer(question, true);
  });
  page.onNavigated(({ url, isMainFrame, isInPage }) => {
    if (!isMainFrame || isInPage) return;
    marks.forget();
    if (protocol.isAttached) messages.note('page', url);
  });

  async function send(method: string, params: object = {}): Promise<Record<string, unknown>> {
    busy += 1;
    if (page.question) answer(page.question);
    try {
      const answer = await inTime(protocol.send(method, params), PATIENCE_MS);
      if (answer === undefined) throw failure('TIMEOUT', 'the page does not answer');
      return record(answer) ?? {};
    } finally {
      if (/^(Input|Runtime)\.(?!enable)/.test(method)) workedAt = Date.now();
      busy -= 1;
    }
  }

  async function enable(): Promise<void> {
    marks.forget();
    await protocol.attach();
    // Enabling a domain repeats its earlier messages.
    for (const domain of ['Runtime', 'Log', 'Page', 'DOM', 'Accessibility']) {
      await send(`${domain}.enable`);
    }
  }

  async function attach(): Promise<void> {
    if (page.isDestroyed) throw failure('UNAVAILABLE', 'browser guest is not available');
    if (protocol.isAttached && !attaching) return;
    attaching ??= enable()
      .catch((error) => {
        protocol.detach();
        throw error;
      })
      .finally(() => {
        attaching = undefined;
      });
    await attaching;
  }

  function requireUid(uid: string): number {
    const node = marks.elementOf(uid.trim());
    if (node !== undefined) return node;
    throw failure('INVALID_ARGUMENT', `unknown or stale uid "${uid}"; call snapshot first`);
  }

  /** The elements of the page and of the frames in it that the same process draws. */
  async function readFrames(): Promise<FrameTree[]> {
    const { frameTree } = await send('Page.getFrameTree');
    const frames: FrameTree[] = [];
    const waiting = [record(frameTree)];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const frameId = record(next.frame)?.id;
      const isInner = frames.length > 0;
      const read = async () => ({
        nodes: (await send('Accessibility.getFullAXTree', { frameId })).nodes,
        owner: isInner ? (await send('DOM.getFrameOwner', { frameId })).backendNodeId : undefined,
      });
      // A frame may be gone by now, the page itself has to be there.
      const frame = await (isInner ? read().catch(() => undefined) : read());
      if (frame) frames.push(frame);
      waiting.push(...recordsOf(next.childFrames));
    }
    return frames;
  }

  /** Lets the user choose files again, some time after the last click of the agent. */
  let openFiles: NodeJS.Timeout | undefined;

  /** The dialog for files would come up over whatever the user does, and take their keys. */
  async function keepFilesClosed(): Promise<void> {
    clearTimeout(openFiles);
    const method = 'Page.setInterceptFileChooserDialog';
    await send(method, { enabled: true });
    openFiles = setTimeout(() => {
      protocol.send(method, { enabled: false }).catch(() => {});
    }, AFTER_CLICK_MS).unref();
  }

  async function wholePage() {
    const { cssContentSize, contentSize } = await send('Page.getLayoutMetrics');
    const { width, height } = record(cssContentSize) ?? record(contentSize) ?? {};
    const size = {
      width: Math.max(1, Number(width) || 0),
      height: Math.min(MAX_PICTURE_HEIGHT, Math.max(1, Number(height) || 0)),
    };
    const clip = { x: 0, y: 0, ...size, scale: Math.min(1, SCREENSHOT_MAX_WIDTH / size.width) };
    return { clip, captureBeyondViewport: true };
  }

  return {
    attach,
    detach() {
      // Sending something would attach it again.
      clearTimeout(openFiles);
      marks.forget();
      protocol.detach();
    },

    async snapshot() {
      await attach();
      const tree = flattenAxTree(await readFrames(), marks.of);
      return { tree, url: page.url, title: page.title };
    },

    async screenshot({ fullPage }) {
      await attach();
      const { data } = await send('Page.captureScreenshot', {
        format: 'jpeg',
        quality: 70,
        ...(fullPage && (await wholePage())),
      });
      if (typeof data !== 'string' || !data) throw new Error('screenshot produced no data');
      return { mimeType: 'image/jpeg', data };
    },

    nameOf: (uid) => marks.nameOf(uid.trim()),

    async click(uid) {
      const backendNodeId = requireUid(uid);
      await attach();
      await send('DOM.scrollIntoViewIfNeeded', { backendNodeId });
      const { model } = await send('DOM.getBoxModel', { backendNodeId }).catch(() => ({
        model: {},
      }));
      const corners = record(model)?.content;
      if (!Array.isArray(corners) || corners.length < 8) {
        throw failure('NOT_FOUND', `no box model for ${uid}`);
      }
      const middle = (first: number) =>
        [0, 2, 4, 6].reduce((sum, at) => sum + Number(corners[at + first]), 0) / 4;
      const place = { x: middle(0), y: middle(1) };
      const press = { ...place, button: 'left', clickCount: 1 };
      await keepFilesClosed();
      await send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
      await send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
      await send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
    },

    async fill(uid, text) {
      const backendNodeId = requireUid(uid);
      await attach();
      const objectId = record((await send('DOM.resolveNode', { backendNodeId })).object)?.objectId;
      if (!objectId) throw failure('NOT_FOUND', `could not resolve ${uid}`);
      const call = { objectId, functionDeclaration: FILL, arguments: [{ value: text }] };
      const { exceptionDetails, result } = await send('Runtime.callFunctionOn', call);
      const reason = exceptionDetails ? "can't be filled" : record(result)?.value;
      if (reason) throw failure('TOOL_FAILED', `${uid} ${reason}`);
    },

    async evaluate(expression) {
      await attach();
      const { result, exceptionDetails } = await send('Runtime.evaluate', {
        expression,
        returnByValue: true,
        awaitPromise: true,
        // A script that loops would keep the page from everything else.
        timeout: SCRIPT_MS,
      });
      const thrown = record(exceptionDetails);
      if (thrown) {
        const words = record(thrown.exception)?.description ?? thrown.text ?? 'evaluation failed';
        throw failure('TOOL_FAILED', String(words));
      }
      const { value, description } = record(result) ?? {};
      const answer = value ?? description ?? null;
      const text = JSON.stringify(answer);
      return text.length > MAX_EVALUATE_CHARS
        ? { truncated: true, value: text.slice(0, MAX_EVALUATE_CHARS) }
        : answer;
    },

    async console(limit) {
      await attach();
      return messages.last(limit);
    },

    async command(method, params) {
      const name = method.trim();
      if (!BROWSER_CDP_ALLOWLIST.has(name)) {
        throw failure('PERMISSION_DENIED', `CDP method not allowed: ${method}`);
      }
      await attach();
      return send(name, record(params));
    },
  };
}
