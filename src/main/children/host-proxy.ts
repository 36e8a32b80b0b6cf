import { CodedError, ErrorCodes, stableCode } from '#shared/errors';
import { imageGenerationPrompts } from '#shared/media';
import type { HostProxyMethods, InstructionChain, SubagentProviderRecord } from '#shared/sidecar';
import { disabledIn, factsOf } from '#shared/tools';
import { type JsonRecord, record, stringOf, trimmed } from '#shared/values';
import type { HostProcess } from './host-process.ts';
import { type LocalToolHandler, type LocalToolResult, LocalToolRuns } from './local-tools.ts';

/** As much of host-core's client as the sidecar's requests need. */
export type ProxiedHost = Pick<HostProcess, 'relay' | 'onNotification' | 'onExit'>;

export type ProjectInstructionResolver = (request: {
  sessionId: string;
  path: string;
  /** The root bound to the session; never one that the sidecar names. */
  projectPath?: string;
}) => Promise<InstructionChain | undefined>;

export type VendorAuthResolver = (request: {
  sessionId: string;
  providerId: string;
}) => Promise<unknown>;

export type SubagentModelResolver = (key: string) => Promise<SubagentProviderRecord>;

/** Carries out what trusted extensions of the agent ask for. The requests come unchecked. */
export interface TrustedExtensionBridge {
  publishCommands(request: JsonRecord): void;
  publishDiagnostics(request: JsonRecord): void;
  requestUi(request: JsonRecord): unknown;
  configureModel(request: JsonRecord): unknown;
  queuePush(request: JsonRecord): unknown;
  queuePrioritize(request: JsonRecord): unknown;
}

/** Methods that go to host-core. Tools of the main process are taken out on the way. */
const RELAYED = [
  'tools.execute',
  'tools.abort',
  'tools.withdraw',
  'tools.list',
  'session.get',
  'session.context',
  'session.appendMessage',
  'session.appendCompaction',
  'session.replaceMessages',
  'session.rename',
  'session.create',
  'session.fork',
  'workspace.get',
  'plans.enter',
  'plans.submit',
  'plans.pending',
  'plans.abort',
  'app.health',
] as const satisfies (keyof HostProxyMethods)[];

type OwnMethod = Exclude<keyof HostProxyMethods, (typeof RELAYED)[number]>;

const relayed: ReadonlySet<string> = new Set(RELAYED);

function refusal(code: number, message: string, errorCode?: string): CodedError {
  const error = new CodedError(errorCode, message);
  error.code = code;
  return error;
}

const callKey = ({ sessionId, toolCallId }: { sessionId?: unknown; toolCallId?: unknown }) =>
  `${stringOf(sessionId)} ${stringOf(toolCallId)}`;

function present<Value>(value: Value | undefined, name: string): Value {
  if (value === undefined) throw new Error(`${name} unavailable`);
  return value;
}

/**
 * Answers what the agent sidecar asks of the desktop: some of it here, through the functions that
 * are set, the rest through host-core. Nothing else of host-core is within the sidecar's reach.
 */
export class HostProxy {
  readonly #forward: (method: string, params: unknown) => void;
  readonly #localTools = new Map<string, LocalToolHandler>();
  readonly #runs = new LocalToolRuns();
  /** The calls that wait for the user's leave. */
  readonly #asking = new Set<string>();
  readonly #projectInstructionRoots = new Map<string, string>();
  readonly #vendorAuthBindings = new Map<string, ReadonlySet<string>>();
  #projectInstructionResolver: ProjectInstructionResolver | undefined;
  #vendorAuthResolver: VendorAuthResolver | undefined;
  #subagentModelResolver: SubagentModelResolver | undefined;
  #trustedExtensionBridge: TrustedExtensionBridge | undefined;
  #host: ProxiedHost | undefined;
  #leaveHost: (() => void) | undefined;
  #closed = false;

  /** `forward` gets every notification of host-core that the sidecar may see. */
  constructor(forward: (method: string, params: unknown) => void) {
    this.#forward = forward;
  }

  /** The main process runs this tool for the sidecar. */
  setLocalTool(name: string, handler: LocalToolHandler): void {
    this.#localTools.set(name, handler);
  }

  setProjectInstructionResolver(resolver: ProjectInstructionResolver): void {
    this.#projectInstructionResolver = resolver;
  }

  /** Binds the project whose instructions the session may read; a blank path ends that. */
  setProjectInstructionRoot(sessionId: string, projectPath: string | undefined): void {
    bind(this.#projectInstructionRoots, sessionId, trimmed(projectPath));
  }

  clearProjectInstructionRoot(sessionId: string): void {
    bind(this.#projectInstructionRoots, sessionId, undefined);
  }

  setVendorAuthResolver(resolver: VendorAuthResolver): void {
    this.#vendorAuthResolver = resolver;
  }

  /** Names the vendor accounts whose credentials the session may use, and no others. */
  setVendorAuthBindings(sessionId: string, bindings: { providerId?: string }[]): void {
    const ids = bindings.flatMap(({ providerId }) => trimmed(providerId) ?? []);
    bind(this.#vendorAuthBindings, sessionId, ids.length > 0 ? new Set(ids) : undefined);
  }

  clearVendorAuthBindings(sessionId: string): void {
    bind(this.#vendorAuthBindings, sessionId, undefined);
  }

  setSubagentModelResolver(resolver: SubagentModelResolver): void {
    this.#subagentModelResolver = resolver;
  }

  setTrustedExtensionBridge(bridge: TrustedExtensionBridge): void {
    this.#trustedExtensionBridge = bridge;
  }

  /** Attaches the current host-core. Tools that run for the one before are aborted. */
  setHost(host: ProxiedHost): void {
    if (this.#closed || host === this.#host) return;
    this.#dropHost();
    const subscriptions = [
      host.onNotification((method, params) => {
        // The user is asked by the desktop.
        if (method === 'permissions.request') this.#asking.add(callKey(params));
        else if (method === 'permissions.answered') this.#asking.delete(callKey(params));
        else this.#forward(method, params);
      }),
      host.onExit(() => this.#dropHost()),
    ];
    this.#host = host;
    this.#leaveHost = () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }

  /** The answer to one request, or its failure. */
  async answer(method: string, params: JsonRecord): Promise<unknown> {
    if (Object.hasOwn(this.#own, method)) return this.#own[method as OwnMethod](params);
    if (!relayed.has(method)) {
      throw refusal(-32601, `host method not allowed from sidecar: ${method}`);
    }
    if (method === 'tools.execute') {
      const toolName = stringOf(params.toolName);
      const refused = refusedWhilePlanning(toolName, params.mode);
      if (refused) return refused;
      const handler = this.#localTools.get(toolName);
      if (handler) return this.#runLocalTool(toolName, handler, params);
    }
    // Host-core hears of every abort, since it may have had a hand in the call.
    if (method === 'tools.abort') {
      this.#runs.abort(stringOf(params.sessionId), stringOf(params.toolCallId));
    }
    return method === 'tools.execute'
      ? this.#execute(params)
      : present(this.#host, 'host').relay(method, params);
  }

  /** A call that host-core runs or has the user allow. */
  async #execute(params: JsonRecord): Promise<unknown> {
    try {
      return await present(this.#host, 'host').relay('tools.execute', params);
    } catch (error) {
      // What host-core had begun may go on without it. This has not begun.
      const isGone = stableCode(error) === ErrorCodes.HOST_UNAVAILABLE;
      if (!isGone || !this.#asking.delete(callKey(params))) throw error;
      const message = `${stringOf(params.toolName)} was not run: the user was asked for leave, and the question got lost.`;
      throw new CodedError('PERMISSION_TIMEOUT', message);
    }
  }

  /** Ends what runs for the sidecar, and takes no other host-core. */
  protected closeProxy(): void {
    this.#closed = true;
    this.#dropHost();
    this.#runs.abortAll();
    this.#projectInstructionRoots.clear();
    this.#vendorAuthBindings.clear();
  }

  #dropHost(): void {
    if (!this.#host) return;
    this.#leaveHost?.();
    this.#host = undefined;
    this.#runs.abortAll();
  }

  readonly #own: { [Method in OwnMethod]: (params: JsonRecord) => unknown } = {
    'project.instructions.resolve': ({ sessionId, path }) => {
      const resolve = present(this.#projectInstructionResolver, 'project instruction resolver');
      const id = stringOf(sessionId);
      return resolve({
        sessionId: id,
        path: stringOf(path),
        projectPath: this.#projectInstructionRoots.get(id.trim()),
      });
    },
    'provider.resolveAuth': (params) => {
      const resolve = present(this.#vendorAuthResolver, 'vendor account auth resolver');
      const sessionId = stringOf(params.sessionId).trim();
      const providerId = stringOf(params.providerId).trim();
      if (!this.#vendorAuthBindings.get(sessionId)?.has(providerId)) {
        throw refusal(-32000, 'provider is not bound to this session', 'PROVIDER_NOT_BOUND');
      }
      return resolve({ sessionId, providerId });
    },
    'provider.resolveSubagentModel': (params) => {
      const resolve = present(this.#subagentModelResolver, 'subagent model resolver');
      const key = stringOf(params.key).trim();
      if (!key.includes('/')) {
        throw refusal(-32602, "invalid model key; expected 'provider/model'");
      }
      return resolve(key);
    },
    'extensions.commands.publish': (params) => {
      this.#bridge().publishCommands(params);
      return { ok: true };
    },
    'extensions.diagnostics.publish': (params) => {
      this.#bridge().publishDiagnostics(params);
      return { ok: true };
    },
    'extensions.ui.request': (params) => this.#bridge().requestUi(params),
    'extensions.model.configure': (params) => this.#bridge().configureModel(params),
    'session.queuePush': (params) => this.#bridge().queuePush(params),
    'session.queuePrioritize': (params) => this.#bridge().queuePrioritize(params),
  };

  #bridge(): TrustedExtensionBridge {
    return present(this.#trustedExtensionBridge, 'trusted extension bridge');
  }

  async #runLocalTool(
    toolName: string,
    handler: LocalToolHandler,
    params: JsonRecord,
  ): Promise<unknown> {
    const sessionId = stringOf(params.sessionId);
    const toolCallId = stringOf(params.toolCallId);
    return this.#runs.run({ toolName, sessionId, toolCallId }, async (signal) => {
      // Host-core has the call approved like one of its own.
      if (factsOf(toolName).asks) {
        // The user is asked for nothing that could not be made.
        if (toolName === 'GenerateImages') imageGenerationPrompts(params.args);
        const approval = await this.#execute(params);
        if (record(approval)?.ok !== true) return approval;
        if (signal.aborted) throw new CodedError('TOOL_ABORTED', `${toolName} was aborted`);
      }
      return handler({ sessionId, toolCallId, args: params.args, signal });
    });
  }
}

/** The refusal of a desktop tool in a session that still plans; nothing when it may run. */
function refusedWhilePlanning(toolName: string, mode: unknown): LocalToolResult | undefined {
  if (mode !== 'plan' && mode !== 'goal') return undefined;
  const { runsIn, does } = factsOf(toolName);
  if (runsIn !== 'desktop' || !disabledIn(mode, toolName)) return undefined;
  const errorCode = 'TOOL_DISABLED_IN_PLAN';
  const content = `${toolName} is unavailable in ${mode === 'plan' ? 'Plan' : 'Goal'} mode`;
  if (does !== 'spends') throw refusal(-32000, content, errorCode);
  return { ok: false, isError: true, errorCode, content: `${content}.` };
}

/** Sets or, without a value, takes away what belongs to a session. A blank id belongs to none. */
function bind<Value>(table: Map<string, Value>, sessionId: string, value: Value | undefined) {
  const id = sessionId.trim();
  if (id && value !== undefined) table.set(id, value);
  else table.delete(id);
}
