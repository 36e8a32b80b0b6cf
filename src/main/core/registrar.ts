import type { PageRequests, RequestSender, ShellWindow } from '#platform';
import { CodedError } from '#shared/errors';
import { IPC, type RequestAnswer, type RequestArgs, type RequestKey, wrap } from '#shared/ipc';

/** Typed by the request's contract. What a page sends is still a page's word: check it. */
export type RequestHandler<Key extends RequestKey> = (
  ...args: RequestArgs<Key>
) => RequestAnswer<Key> | Promise<RequestAnswer<Key>>;

export type RequestHandlerWithSender<Key extends RequestKey> = (
  sender: RequestSender,
  ...args: RequestArgs<Key>
) => RequestAnswer<Key> | Promise<RequestAnswer<Key>>;

/** Runs a request's own handler inside the main process: no envelope, no remote host. */
export type InvokeInternal = <Key extends RequestKey>(
  key: Key,
  ...args: RequestArgs<Key>
) => Promise<RequestAnswer<Key>>;

/** Through this, each area registers the requests that it answers. */
export interface IpcRegistrar {
  /** The common form: also offered to remote hosts, and open to `invokeInternal`. */
  handle<Key extends RequestKey>(key: Key, handler: RequestHandler<Key>): void;
  /** For requests that need to know who asks. Only the window itself reaches them. */
  handleWithEvent<Key extends RequestKey>(key: Key, handler: RequestHandlerWithSender<Key>): void;
  /** Throws unless the request came from the main window's own document. */
  assertMainWindowSender(sender: RequestSender): void;
}

/** Takes the calls that address a session on a remote host. */
export interface RequestRouter {
  route(channel: string, args: unknown[]): Promise<RoutedAnswer>;
  /** Adds what remote hosts have to the answer of this machine. */
  complete(key: RequestKey, args: unknown[], answer: unknown): unknown;
}

export type RoutedAnswer = { remote: true; value: unknown } | typeof ROUTE_LOCAL;

/** No remote host answers this call. */
export const ROUTE_LOCAL = Symbol('wexa-desktop.route-local');

export interface RegistrarOptions {
  requests: PageRequests;
  getMainWindow(): ShellWindow | null;
  getLauncherWindow(): ShellWindow | null;
  getBackendRouter(): RequestRouter | null;
  /** While the back ends come up, when that will be over. */
  untilStarted(): Promise<void> | null;
}

/** These carry secrets or bring in what runs, so only the main window may send them. */
const SECRET_REQUESTS: ReadonlySet<RequestKey> = new Set<RequestKey>([
  'secretsSet',
  'secretsDelete',
  'secretsHas',
  'providersSetSecret',
  'providersCreate',
  'providersUpdate',
  'settingsSet',
  'mcpList',
  'mcpUpsert',
  'mcpImport',
  'mcpImportScan',
  'mcpImportRun',
  'modelConfigImportRun',
  'pluginImportExtension',
  'configSyncConfigure',
  'configSyncTest',
  'configSyncUnlock',
  'configSyncChangePassword',
  'remoteHostPair',
  'remoteHostBootstrap',
]);

/** Requests of a window that opens before the back ends are up. All others wait for them. */
const ANSWERED_WHILE_STARTING: ReadonlySet<RequestKey> = new Set<RequestKey>([
  'appGetVersion',
  'appOpenFeedback',
  'appQuit',
  'appRenewStore',
  'appRetryStart',
  'closeBehaviorGet',
  'closeBehaviorSet',
  'logOpenFolder',
  'updatesGetState',
  'windowControl',
  'windowSetBackgroundColor',
  'windowSetWorkPanelChatWidth',
  'windowSetWorkPanelReservation',
]);

type AnyHandler = (...args: unknown[]) => unknown;

export function createRegistrar(options: RegistrarOptions) {
  const registered = new Set<RequestKey>();
  const ipcHandlers = new Map<RequestKey, AnyHandler>();

  const refuse = (who: string) => new CodedError('PERMISSION_DENIED', `renderer is not ${who}`);

  const isOwnDocument = ({ page, frame }: RequestSender, window: ShellWindow | null) =>
    window !== null && page === window.page && frame !== undefined && frame === page.mainFrame;

  const assertMainWindowSender = (sender: RequestSender) => {
    if (!isOwnDocument(sender, options.getMainWindow())) throw refuse('the main window');
  };

  const assertOwnWindowSender = (sender: RequestSender) => {
    if (!isOwnDocument(sender, options.getLauncherWindow())) assertMainWindowSender(sender);
  };

  const register = (
    key: RequestKey,
    answer: (sender: RequestSender, args: unknown[]) => unknown,
  ) => {
    if (registered.has(key)) throw new Error(`${key} has a handler already`);
    registered.add(key);
    const assertSender = SECRET_REQUESTS.has(key) ? assertMainWindowSender : assertOwnWindowSender;
    options.requests.handle(IPC.invoke[key], (sender, ...args) =>
      wrap(() => {
        assertSender(sender);
        return answer(sender, args);
      }),
    );
  };

  function handle(key: RequestKey, handler: AnyHandler): void {
    register(key, async (_sender, args) => {
      if (!ANSWERED_WHILE_STARTING.has(key)) await options.untilStarted();
      const router = options.getBackendRouter();
      const routed = await router?.route(IPC.invoke[key], args);
      if (routed && routed !== ROUTE_LOCAL) return routed.value;
      const answer = await handler(...args);
      return router ? router.complete(key, args, answer) : answer;
    });
    ipcHandlers.set(key, handler);
  }

  const registrar: IpcRegistrar = {
    assertMainWindowSender,
    handle: (key, handler) => handle(key, handler as AnyHandler),
    handleWithEvent(key, handler) {
      register(key, (sender, args) => (handler as AnyHandler)(sender, ...args));
    },
  };

  const invokeInternal = (async (key: RequestKey, ...args: unknown[]) => {
    const handler = ipcHandlers.get(key);
    if (!handler) {
      throw new CodedError(
        'NOT_FOUND',
        `IPC channel is not available to external agents: ${IPC.invoke[key] ?? key}`,
      );
    }
    return handler(...args);
  }) as InvokeInternal;

  return {
    registrar,
    invokeInternal,

    /** The requests that nobody answers so far. */
    missing: () => (Object.keys(IPC.invoke) as RequestKey[]).filter((key) => !registered.has(key)),
  };
}
