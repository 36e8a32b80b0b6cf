/*
 * Offers the application's operations to outside agents as tools that each take one object. One
 * tool invokes an operation by its id and one lists the catalog; the others come from a table that
 * ties a named input to the positional arguments of a fixed operation. Apart from the catalog,
 * every call ends in `control.invoke`, with `confirm` passed separately from the arguments. The
 * schemas tell clients what to send, while the checks made here cover the object itself, its
 * required fields and the operation's id.
 */
import { CodedError } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import type { DesktopControl } from '../control.ts';
import type { OperationId } from '../operations.ts';

/** A tool as outside agents see it, and what it does. */
export interface ControlTool {
  name: string;
  description: string;
  inputSchema: object;
  /**
   * Rejects when the input is refused or the operation fails; the protocol turns that into a
   * result marked as an error.
   */
  execute(input: unknown): Promise<unknown>;
}

type Schema = Readonly<Record<string, unknown>>;

/**
 * Describes one named tool as data. `createCoreTool` makes the schema, the checks and the call
 * from it, so a new tool needs only an entry in the table.
 */
interface CoreToolSpec {
  operationId: OperationId;
  description: string;
  /**
   * Also the list of fields that get through: one that is not named here is dropped before
   * `toArgs` sees it.
   */
  input?: Readonly<Record<string, Schema>>;
  /**
   * Each name has to be in `input` too, or the field would be demanded and then dropped.
   */
  required?: readonly string[];
  /** The operation's arguments. Without it, the input is the only one, if the tool takes any. */
  toArgs?(input: JsonRecord): unknown[];
}

/**
 * Without a description the key is left out altogether, not set to undefined.
 */
const stringSchema = (description?: string): Schema => ({
  type: 'string',
  ...(description && { description }),
});
const booleanSchema = (description: string): Schema => ({ type: 'boolean', description });
const oneOf = (...values: string[]): Schema => ({ type: 'string', enum: values });
const INTEGER: Schema = { type: 'integer' };
const ANY_SCHEMA: Schema = { additionalProperties: true };

/**
 * `required` appears only when it names something. Clients are told that other fields are not
 * allowed, but a core tool that gets one drops it and goes on.
 */
const objectSchema = (
  properties: Readonly<Record<string, Schema>>,
  required: readonly string[] = [],
) => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
});

const MODE = oneOf('agent', 'plan', 'goal');
const THINKING_LEVEL = oneOf('off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max');
/**
 * Spread into the inputs of both create and configure, so that a model is named by the same three
 * fields in each.
 */
const MODEL = {
  providerId: stringSchema(),
  modelId: stringSchema(),
  thinkingLevel: THINKING_LEVEL,
};
/**
 * Spread into a whole spec, not into its input, since it brings `input` and `required` together.
 * An `input` written after it would replace the session id.
 */
const TARGET = {
  input: { sessionId: stringSchema('Target session id.') },
  required: ['sessionId'],
};

/** As much of a transcript as is read unless more is asked for. */
const PAGE_MESSAGES = 50;

/** Tools for what is done every day, each with an input that says what it takes. */
const CORE_TOOL_SPECS: Readonly<Record<string, CoreToolSpec>> = {
  wexa_app_info: {
    operationId: 'app/getVersion',
    description: 'Read Wexa-Desktop and host version information.',
  },
  wexa_project_get: {
    operationId: 'project/get',
    description: 'Read the active project workspace.',
  },
  wexa_project_list: { operationId: 'project/list', description: 'List durable projects.' },
  wexa_project_open: {
    operationId: 'project/set',
    description: 'Open and bind a project directory by absolute or user-resolvable path.',
    input: { path: stringSchema('Project directory path.') },
    required: ['path'],
    // The operation takes the bare path, so { path: '/a' } becomes ['/a'] and not [{ path: '/a'
    // }].
    toArgs: ({ path }) => [path],
  },
  wexa_project_clear: {
    operationId: 'project/clear',
    description: 'Clear the active project workspace.',
  },
  wexa_session_list: { operationId: 'session/list', description: 'List durable sessions.' },
  wexa_session_create: {
    operationId: 'session/create',
    description: 'Create a durable session, optionally bound to a project and model.',
    input: { title: stringSchema(), projectPath: stringSchema(), mode: MODE, ...MODEL },
  },
  wexa_session_get: {
    operationId: 'session/get',
    description: `Read a session and a page of its transcript: the latest ${PAGE_MESSAGES} messages unless the request says otherwise.`,
    input: {
      id: stringSchema('Session id.'),
      messageBefore: INTEGER,
      messageLimit: INTEGER,
      contentLimit: INTEGER,
    },
    required: ['id'],
    // The newest ones are what somebody waits for who follows a turn.
    toArgs: (input) => [{ messageLimit: PAGE_MESSAGES, ...input }],
  },
  wexa_session_rename: {
    operationId: 'session/rename',
    description: 'Rename a session.',
    input: { id: stringSchema('Session id.'), title: stringSchema('New title.') },
    required: ['id', 'title'],
    // The order counts here, as the operation tells the two strings apart by position alone.
    toArgs: ({ id, title }) => [id, title],
  },
  wexa_session_fork: {
    operationId: 'session/fork',
    description: 'Fork a session, optionally at a transcript message.',
    input: {
      id: stringSchema('Source session id.'),
      title: stringSchema(),
      throughMessageId: stringSchema(),
    },
    required: ['id'],
    // Only the id changes its name: { id: 'a', title: 'b' } becomes [{ sessionId: 'a', title: 'b'
    // }]. Optional fields that were not given stay absent.
    toArgs: ({ id: sessionId, ...copy }) => [{ sessionId, ...copy }],
  },
  wexa_session_delete: {
    operationId: 'session/delete',
    description: 'Delete a session. Set confirm=true to acknowledge the destructive action.',
    input: { id: stringSchema('Session id.'), confirm: booleanSchema('Required acknowledgement.') },
    required: ['id', 'confirm'],
    // `confirm` is not missing here: it is taken out before this runs and reaches the control
    // beside the arguments.
    toArgs: ({ id }) => [id],
  },
  wexa_session_configure: {
    operationId: 'session/configure',
    description:
      'Configure a session for its next turn, including permission mode. Set confirm=true; this can enable Auto tool approval.',
    input: {
      id: stringSchema('Session id.'),
      mode: MODE,
      ...MODEL,
      permissionMode: oneOf('inherit', 'ask', 'accept-edits', 'auto'),
      confirm: booleanSchema('Required acknowledgement, including permission-mode changes.'),
    },
    required: ['id', 'mode', 'confirm'],
    // { id: 's', mode: 'plan', confirm: true } becomes ['s', { mode: 'plan' }], so a field added
    // to `input` joins the configuration without a change here.
    toArgs: ({ id, ...configuration }) => [id, configuration],
  },
  wexa_agent_prompt: {
    operationId: 'agent/prompt',
    description:
      "Send a prompt to a session's Agent. Returns when the turn is accepted, not when it finishes.",
    input: {
      sessionId: stringSchema('Target session id.'),
      content: stringSchema('Prompt text.'),
      viewingSessionId: stringSchema(),
      attachments: { type: 'array', items: ANY_SCHEMA },
    },
    required: ['sessionId', 'content'],
  },
  wexa_agent_status: {
    operationId: 'agent/getStatus',
    description: "Read a session's Agent runtime status.",
    ...TARGET,
    // The status takes the id itself. Stop, abort and compact share the same input but have no
    // `toArgs`, so they pass on the object that holds it.
    toArgs: ({ sessionId }) => [sessionId],
  },
  wexa_agent_stop: {
    operationId: 'agent/stop',
    description: 'Request a graceful stop at the next Agent turn boundary.',
    ...TARGET,
  },
  wexa_agent_abort: {
    operationId: 'agent/abort',
    description: 'Abort the active Agent turn.',
    ...TARGET,
  },
  wexa_agent_compact: {
    operationId: 'agent/compact',
    description: 'Compact an idle session context.',
    ...TARGET,
  },
  wexa_plans_pending: {
    operationId: 'plans/pending',
    description: 'List pending Plan or Goal approvals.',
    input: { sessionId: stringSchema() },
  },
  wexa_plans_resolve: {
    operationId: 'plans/resolve',
    description: 'Approve or reject a Plan or Goal checkpoint.',
    input: {
      proposalId: stringSchema('Proposal id.'),
      sessionId: stringSchema('Session id.'),
      turnId: stringSchema('Turn id.'),
      toolCallId: stringSchema('Plan tool-call id.'),
      action: oneOf('approve', 'reject'),
      version: INTEGER,
      targetPermissionMode: oneOf('ask', 'accept-edits', 'auto'),
      confirm: booleanSchema('Required acknowledgement for approval or rejection.'),
    },
    required: ['proposalId', 'sessionId', 'turnId', 'toolCallId', 'action', 'confirm'],
  },
  wexa_workspace_diff: {
    operationId: 'workspace/diff',
    description: 'Read the active workspace diff.',
  },
  wexa_fs_list: {
    operationId: 'fs/list',
    description: 'List files in the active workspace.',
    input: { path: stringSchema('Workspace-relative path.') },
  },
  wexa_fs_read: {
    operationId: 'fs/read',
    description: 'Read an allowed workspace or session file.',
    input: {
      path: stringSchema('Workspace-relative path or allowed attachment ref.'),
      mimeType: stringSchema(),
    },
    required: ['path'],
  },
};

const invalid = (message: string) => new CodedError('INVALID_PARAMS', message);

/**
 * Arrays are refused as well as plain values. A call without arguments still passes, because the
 * protocol puts an empty object in their place.
 */
function asObject(input: unknown): JsonRecord {
  const members = record(input);
  if (!members) throw invalid('tool arguments must be an object');
  return members;
}

function assertRequiredFields(
  required: readonly string[],
  input: JsonRecord,
  toolName: string,
): void {
  // Only undefined counts as missing, so null, false and 0 pass. The first gap in the order of
  // `required` is the one that is reported.
  const missing = required.find((field) => input[field] === undefined);
  if (missing) throw invalid(`${toolName} requires ${missing}`);
}

/**
 * The risk in the description is looked up once, when the tools are created, and without
 * arguments; a call doesn't change what the tool says of itself.
 */
function createCoreTool(
  control: DesktopControl,
  [name, tool]: [string, CoreToolSpec],
): ControlTool {
  const { operationId, input: properties = {}, required = [] } = tool;
  // A spec without `input` gives no arguments at all, whatever was sent. One with `input` gives
  // exactly one object, even an empty one: wexa_plans_pending called with {} passes [{}].
  const { toArgs = (input) => (tool.input ? [input] : []) } = tool;
  return {
    name,
    description: `${tool.description} Risk: ${control.riskOf(operationId, [])}.`,
    inputSchema: objectSchema(properties, required),

    async execute(given) {
      const input = asObject(given);
      // Checked on the input as it was sent, so it has to come after the check that this is an
      // object; otherwise reading a field of null would throw an error without a useful code.
      assertRequiredFields(required, input, name);
      // Arguments that the tool does not name are dropped: they could let the operation do more
      // than it says.
      const { confirm, ...known } = Object.fromEntries(
        Object.entries(input).filter(([field]) => Object.hasOwn(properties, field)),
      );
      // The operation comes from the table and not from the input. Only a literal true confirms:
      // 'true' or 1 is passed on as false.
      return control.invoke({
        operation: operationId,
        args: toArgs(known),
        confirm: confirm === true,
      });
    },
  };
}

/** All that outside agents can do: any reviewed operation by its id, and named tools for the usual. */
export function createControlTools(control: DesktopControl): ControlTool[] {
  // The enum, the check in `execute` and the catalog all come from this one list, so an operation
  // that is described can also be named, and one kept for plugins can be neither.
  const operations = control.operations.filter(({ pluginOnly }) => !pluginOnly);
  const ids = operations.map(({ id }) => id);

  return [
    {
      name: 'wexa_desktop_invoke',
      description:
        'Invoke a reviewed Wexa-Desktop operation. Use wexa_control_describe for ids and argument shapes. Dangerous operations require confirm=true. This is an agent acknowledgement, not a user prompt.',
      inputSchema: objectSchema(
        {
          operation: {
            ...stringSchema('IPC operation path, for example session/create or project/set.'),
            enum: ids,
          },
          args: {
            type: 'array',
            items: ANY_SCHEMA,
            description: 'Positional IPC arguments in the renderer API order.',
          },
          confirm: booleanSchema('Required acknowledgement for dangerous operations.'),
        },
        ['operation'],
      ),
      async execute(given) {
        const { operation, args, confirm } = asObject(given);
        // The enum in the schema only informs clients. This check is what keeps an operation that
        // is not listed from being invoked by its id.
        if (typeof operation !== 'string' || !ids.includes(operation)) {
          throw new CodedError('NOT_FOUND', `operation is not exposed: ${operation}`);
        }
        // The arguments go on in the order given, and stay undefined when left out. As with the
        // named tools, nothing but true counts as confirmation.
        const call = { operation, args: args as unknown[] | undefined, confirm: confirm === true };
        // The wrapper makes an object of any result, so lists and plain values reach the client as
        // structured content too. A chat lies one level deeper here than from wexa_session_get, so
        // one that is too long is cut as text and not by its messages.
        return { operation, result: await control.invoke(call) };
      },
    },
    {
      name: 'wexa_control_describe',
      description: 'Return the reviewed Wexa-Desktop operation catalog.',
      inputSchema: objectSchema({}),
      // Picks the four members to publish, so others that an operation has, such as `pluginOnly`,
      // stay inside. The catalog is an array, which the client gets as text alone.
      execute: async () =>
        operations.map(({ id, risk, description, argumentShape }) => ({
          id,
          risk,
          description,
          argumentShape,
        })),
    },
    ...Object.entries(CORE_TOOL_SPECS).map((tool) => createCoreTool(control, tool)),
  ];
}
