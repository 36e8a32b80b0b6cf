/*
 * Decides which of the application's requests other programs may send, and describes them for
 * those callers. A table keyed by request is turned once, at loading, into a list of specs whose
 * ids come from the channel names. The controller builds its lookups from that list: the id that a
 * caller sends leads to the risk, which settles whether a confirmation is needed, and to the key
 * of the request to run. A request that isn't in the table has no id here, so a call for it is
 * refused as not found.
 */
import { IPC, type RequestKey } from '#shared/ipc';

/** Dangerous operations need an acknowledgement, and the user's consent where a plugin asks. */
export type ControlRisk = 'read' | 'write' | 'dangerous';

/** Something that other programs can have the application do. */
export interface ControlOperation {
  /** An area and an action, such as "session/create". */
  id: string;
  /** One sentence for those who call it. */
  description: string;
  /**
   * This is the risk of the operation as such. The controller's `riskOf` can raise it for a single
   * call: "session/create" is "write" here, but becomes "dangerous" when its request asks for the
   * permission mode "auto".
   */
  risk: ControlRisk;
  /** The names of the arguments, in order. */
  argumentShape: readonly string[];
  /** Not offered to outside agents. */
  pluginOnly?: true;
}

/**
 * Whatever follows the description is the name of an argument, so the row of `sessionRename` gives
 * "id" and "title", and a row that ends after its description gives none. The names inform
 * callers; `invoke` does not compare the arguments with them, and leaves that to the handler of
 * the request.
 */
type Row = readonly [ControlRisk, description: string, ...args: string[]];

/**
 * The requests of the page that others may send, too: risk, description, and the names of the
 * arguments. Each was reviewed for that. Lists of operations keep this order.
 */
const REVIEWED = {
  appGetVersion: ['read', 'Return Wexa-Desktop and host versions.'],
  appHealth: ['read', 'Return whether the host and the Agent runtime are up.'],
  appGetOnboarding: ['read', 'Read which onboarding steps are open.'],
  appDismissOnboarding: ['write', 'Dismiss onboarding.'],
  systemFontsList: ['read', 'List the fonts that are installed on this system.'],
  updatesGetState: ['read', 'Read the state of application updates.'],
  updatesCheck: ['write', 'Check for application updates.'],
  notificationList: ['read', 'List the notifications in the inbox.'],
  notificationMarkRead: ['write', 'Mark one notification as read.', 'id'],
  notificationMarkAllRead: ['write', 'Mark all notifications as read.'],
  agentInstructionsGet: ['read', 'Read global or project AGENTS.md instructions.', 'query'],
  agentInstructionsSave: ['dangerous', 'Write global or project AGENTS.md instructions.', 'input'],
  agentPrompt: ['write', "Send a prompt to a session's Agent.", 'request'],
  promptEnhance: ['write', 'Enhance a prompt using the configured model.', 'request'],
  agentCompact: ['write', 'Compact an idle session context.', 'request'],
  agentAbort: ['write', 'Abort an active Agent turn.', 'request'],
  agentStop: ['write', 'Request a graceful Agent stop.', 'request'],
  agentGetStatus: [
    'read',
    "Read a session's Agent status and what waits for an answer: permissions, which tool/resolvePermission answers with {requestId, decision: allow-once | allow-session | deny}, and questions, which agent/askTool/resolve answers with {sessionId, requestId, answers: one list of chosen options or typed text for each question}.",
    'sessionId',
  ],
  sessionList: ['read', 'List durable sessions.'],
  sessionCreate: ['write', 'Create a durable session.', 'input'],
  sessionFork: ['write', 'Fork a session.', 'input'],
  sessionGet: ['read', 'Read a session and its transcript.', 'input'],
  sessionOpen: ['write', 'Open a durable session in the desktop.', 'sessionId'],
  sessionDelete: ['dangerous', 'Delete a session.', 'id'],
  sessionRename: ['write', 'Rename a session.', 'id', 'title'],
  sessionConfigure: [
    'dangerous',
    'Configure a session for its next turn, including permission mode.',
    'id',
    'config',
  ],
  sessionMoveProject: ['write', 'Move an idle session to another project.', 'input'],
  sessionListRevisions: ['read', 'List the versions of a prompt in a session.', 'input'],
  sessionGetScratchPath: ['read', "Return the folder of a session's own files.", 'input'],
  sessionImportScan: ['read', 'Scan for sessions of other coding tools on this machine.'],
  modelConfigImportScan: ['read', 'Scan for model settings of other coding tools.'],
  sessionSummarizeTitle: ['write', 'Generate a session title.', 'request'],
  settingsGet: ['read', 'Read the application settings.'],
  networkProxyTest: ['read', 'Test a network proxy configuration.', 'settings'],
  commandShellList: ['read', 'List the command shells that the Agent can use.'],
  providersList: ['read', 'List configured providers without plaintext secrets.'],
  providersListModels: ['read', 'List the models of a provider.', 'input'],
  providersRefreshModelCatalog: ['write', 'Refresh the public model catalogue.'],
  providersModelCatalogStatus: ['read', 'Read how current the public model catalogue is.'],
  providersOauthVendors: ['read', 'List the vendors that providers can sign in to.'],
  projectGet: ['read', 'Read the active project workspace.'],
  projectList: ['read', 'List durable projects.'],
  projectSet: ['write', 'Open and bind a project path.', 'path'],
  projectClear: ['write', 'Clear the active project.'],
  workspaceDiff: ['read', 'Read the active workspace diff.'],
  statsGetTokenUsageHistory: ['read', 'Read the history of token usage.', 'input'],
  browserGetState: ['read', 'Read what the built-in browser shows.'],
  fsList: ['read', 'List files in the active workspace.', 'input'],
  fsRead: ['read', 'Read an allowed workspace or session file.', 'input'],
  fsReadImageDataUrl: ['read', 'Read an allowed image file as a data URL.', 'input'],
  fsIndex: ['read', 'List the paths of all files in a workspace.', 'input'],
  composerCommands: ['read', 'List the commands that a prompt can begin with.'],
  closeBehaviorGet: ['read', 'Read what closing the window does.'],
  pullsList: ['read', 'List the pull requests of the active workspace.'],
  scheduledList: ['read', 'List scheduled tasks.'],
  toolResolvePermission: ['dangerous', 'Resolve a pending tool permission request.', 'resolution'],
  askToolResolve: ['dangerous', 'Answer an Agent question.', 'resolution'],
  plansPending: ['read', 'List pending Plan or Goal approvals.', 'input'],
  plansResolve: ['dangerous', 'Approve or reject a Plan or Goal checkpoint.', 'resolution'],
  pluginList: ['read', 'List installed plugins.'],
  pluginSettingsGet: ['read', 'Read the settings of a running plugin.', 'input'],
  pluginViews: ['read', 'List plugin-contributed views.'],
  pluginThemes: ['read', 'List plugin themes.'],
  pluginServices: ['read', 'List plugin service states.'],
  mcpList: ['read', 'List configured MCP servers and their state.', 'query'],
  skillList: ['read', 'List skills.', 'query'],
  skillRead: ['read', 'Read a skill.', 'input'],
  subagentList: ['read', "List the user's subagents.", 'query'],
  subagentCatalog: ['read', 'List the subagents that the Agent can choose from.', 'query'],
  subagentRead: ['read', 'Read a subagent.', 'input'],
  marketSearch: ['read', 'Search the plugin market.', 'query'],
  marketGetDetail: ['read', 'Read the details of a plugin in the market.', 'input'],
  commandPaletteSearch: ['read', 'Search the commands of the application.', 'query'],
  extensionsCommandRun: ['write', 'Run a trusted extension command in a session.', 'input'],
  extensionsUiRespond: ['dangerous', 'Answer a pending trusted extension prompt.', 'response'],
} as const satisfies Partial<Record<RequestKey, Row>>;

/**
 * Covers the keys that the table really has. This works because `satisfies` checks the table
 * without widening its type; with a type annotation instead, every request key would count as
 * reviewed.
 */
type ReviewedKey = keyof typeof REVIEWED;

/** The channel's name without the beginning that all have. */
export type OperationId = (typeof IPC.invoke)[ReviewedKey] extends infer Channel
  ? Channel extends `wexa-desktop/${infer Id}`
    ? Id
    : never
  : never;

/** A reviewed operation, with the request behind it. */
export interface ControlOperationSpec extends Omit<ControlOperation, 'pluginOnly'> {
  /**
   * Other modules compare this id with plain strings, such as "session/create" for the raised
   * risk, "project/set" for the look at the folder and "session/delete" for the news to the
   * window. Their parameters are of type string, so the compiler stays silent when a channel is
   * renamed, and those rules would no longer apply. Change them together.
   */
  id: OperationId;
  /**
   * What `invokeInternal` is called with. It can't be derived from the id by rule:
   * `networkProxyTest` stands behind "network/testProxy". The controller leaves it out of the
   * operations that it lists, and hands an operation without a key to the collaboration service.
   */
  channelKey: RequestKey;
}

/**
 * `Object.entries` keeps the order in which the table is written, which is how the lists get
 * theirs. The cast is needed because it types keys as plain strings, and it turns the rows of
 * different lengths into one type that can be taken apart.
 */
export const CONTROL_OPERATION_SPECS = (Object.entries(REVIEWED) as [ReviewedKey, Row][]).map(
  ([key, [risk, description, ...argumentShape]]): ControlOperationSpec => {
    // Cuts off the first 13 characters without looking at them: "wexa-desktop/network/testProxy"
    // becomes "network/testProxy". A channel added to the table therefore has to begin with that
    // prefix, or its id would lose part of its own name.
    const id = IPC.invoke[key].slice('wexa-desktop/'.length) as OperationId;
    // `pluginOnly` is absent, as the type of a spec demands, so each row of the table is open to
    // outside agents as well as to plugins.
    return { channelKey: key, id, description, risk, argumentShape };
  },
);
