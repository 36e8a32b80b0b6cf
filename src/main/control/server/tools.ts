import { CodedError } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import type { DesktopControl } from '../control.ts';
import type { OperationId } from '../operations.ts';

/** A tool as outside agents see it, and what it does. */
export interface ControlTool {
  name: string;
  description: string;
  inputSchema: object;
  run(input: unknown): Promise<unknown>;
}

type Schema = Readonly<Record<string, unknown>>;

interface NamedTool {
  operation: OperationId;
  description: string;
  input?: Readonly<Record<string, Schema>>;
  required?: readonly string[];
  /** The operation's arguments. Without it, the input is the only one, if the tool takes any. */
  args?(input: JsonRecord): unknown[];
}

const text = (description?: string): Schema => ({
  type: 'string',
  ...(description && { description }),
});
const flag = (description: string): Schema => ({ type: 'boolean', description });
const oneOf = (...values: string[]): Schema => ({ type: 'string', enum: values });
const INTEGER: Schema = { type: 'integer' };
const ANYTHING: Schema = { additionalProperties: true };

const objectOf = (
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
const MODEL = { providerId: text(), modelId: text(), thinkingLevel: THINKING_LEVEL };
const TARGET = { input: { sessionId: text('Target session id.') }, required: ['sessionId'] };

/** Tools for what is done every day, each with an input that says what it takes. */
const NAMED_TOOLS: Readonly<Record<string, NamedTool>> = {
  wexa_app_info: {
    operation: 'app/getVersion',
    description: 'Read Wexa-Desktop and host version information.',
  },
  wexa_project_get: {
    operation: 'project/get',
    description: 'Read the active project workspace.',
  },
  wexa_project_list: { operation: 'project/list', description: 'List durable projects.' },
  wexa_project_open: {
    operation: 'project/set',
    description: 'Open and bind a project directory by absolute or user-resolvable path.',
    input: { path: text('Project directory path.') },
    required: ['path'],
    args: ({ path }) => [path],
  },
  wexa_project_clear: {
    operation: 'project/clear',
    description: 'Clear the active project workspace.',
  },
  wexa_session_list: { operation: 'session/list', description: 'List durable sessions.' },
  wexa_session_create: {
    operation: 'session/create',
    description: 'Create a durable session, optionally bound to a project and model.',
    input: { title: text(), projectPath: text(), mode: MODE, ...MODEL },
  },
  wexa_session_get: {
    operation: 'session/get',
    description: 'Read a session and a bounded transcript page.',
    input: {
      id: text('Session id.'),
      messageBefore: INTEGER,
      messageLimit: INTEGER,
      contentLimit: INTEGER,
    },
    required: ['id'],
  },
  wexa_session_rename: {
    operation: 'session/rename',
    description: 'Rename a session.',
    input: { id: text('Session id.'), title: text('New title.') },
    required: ['id', 'title'],
    args: ({ id, title }) => [id, title],
  },
  wexa_session_fork: {
    operation: 'session/fork',
    description: 'Fork a session, optionally at a transcript message.',
    input: { id: text('Source session id.'), title: text(), throughMessageId: text() },
    required: ['id'],
    args: ({ id: sessionId, ...copy }) => [{ sessionId, ...copy }],
  },
  wexa_session_delete: {
    operation: 'session/delete',
    description: 'Delete a session. Set confirm=true to acknowledge the destructive action.',
    input: { id: text('Session id.'), confirm: flag('Required acknowledgement.') },
    required: ['id', 'confirm'],
    args: ({ id }) => [id],
  },
  wexa_session_configure: {
    operation: 'session/configure',
    description:
      'Configure a session for its next turn, including permission mode. Set confirm=true; this can enable Auto tool approval.',
    input: {
      id: text('Session id.'),
      mode: MODE,
      ...MODEL,
      permissionMode: oneOf('inherit', 'ask', 'accept-edits', 'auto'),
      confirm: flag('Required acknowledgement, including permission-mode changes.'),
    },
    required: ['id', 'mode', 'confirm'],
    args: ({ id, ...configuration }) => [id, configuration],
  },
  wexa_agent_prompt: {
    operation: 'agent/prompt',
    description:
      "Send a prompt to a session's Agent. Returns when the turn is accepted, not when it finishes.",
    input: {
      sessionId: text('Target session id.'),
      content: text('Prompt text.'),
      viewingSessionId: text(),
      attachments: { type: 'array', items: ANYTHING },
    },
    required: ['sessionId', 'content'],
  },
  wexa_agent_status: {
    operation: 'agent/getStatus',
    description: "Read a session's Agent runtime status.",
    ...TARGET,
    args: ({ sessionId }) => [sessionId],
  },
  wexa_agent_stop: {
    operation: 'agent/stop',
    description: 'Request a graceful stop at the next Agent turn boundary.',
    ...TARGET,
  },
  wexa_agent_abort: {
    operation: 'agent/abort',
    description: 'Abort the active Agent turn.',
    ...TARGET,
  },
  wexa_agent_compact: {
    operation: 'agent/compact',
    description: 'Compact an idle session context.',
    ...TARGET,
  },
  wexa_plans_pending: {
    operation: 'plans/pending',
    description: 'List pending Plan or Goal approvals.',
    input: { sessionId: text() },
  },
  wexa_plans_resolve: {
    operation: 'plans/resolve',
    description: 'Approve or reject a Plan or Goal checkpoint.',
    input: {
      proposalId: text('Proposal id.'),
      sessionId: text('Session id.'),
      turnId: text('Turn id.'),
      toolCallId: text('Plan tool-call id.'),
      action: oneOf('approve', 'reject'),
      version: INTEGER,
      targetPermissionMode: oneOf('ask', 'accept-edits', 'auto'),
      confirm: flag('Required acknowledgement for approval or rejection.'),
    },
    required: ['proposalId', 'sessionId', 'turnId', 'toolCallId', 'action', 'confirm'],
  },
  wexa_workspace_diff: {
    operation: 'workspace/diff',
    description: 'Read the active workspace diff.',
  },
  wexa_fs_list: {
    operation: 'fs/list',
    description: 'List files in the active workspace.',
    input: { path: text('Workspace-relative path.') },
  },
  wexa_fs_read: {
    operation: 'fs/read',
    description: 'Read an allowed workspace or session file.',
    input: { path: text('Workspace-relative path or allowed attachment ref.'), mimeType: text() },
    required: ['path'],
  },
};

const invalid = (message: string) => new CodedError('INVALID_PARAMS', message);

function objectInput(input: unknown): JsonRecord {
  const members = record(input);
  if (!members) throw invalid('tool arguments must be an object');
  return members;
}

function createNamedTool(control: DesktopControl, [name, tool]: [string, NamedTool]): ControlTool {
  const { operation, input: properties = {}, required = [] } = tool;
  const { args = (input) => (tool.input ? [input] : []) } = tool;
  return {
    name,
    description: `${tool.description} Risk: ${control.riskOf(operation, [])}.`,
    inputSchema: objectOf(properties, required),

    async run(given) {
      const input = objectInput(given);
      const missing = required.find((field) => input[field] === undefined);
      if (missing) throw invalid(`${name} requires ${missing}`);
      // Arguments that the tool does not name are dropped: they could let the operation do more
      // than it says.
      const { confirm, ...known } = Object.fromEntries(
        Object.entries(input).filter(([field]) => Object.hasOwn(properties, field)),
      );
      return control.invoke({ operation, args: args(known), confirm: confirm === true });
    },
  };
}

/** All that outside agents can do: any reviewed operation by its id, and named tools for the usual. */
export function createControlTools(control: DesktopControl): ControlTool[] {
  const operations = control.operations.filter(({ pluginOnly }) => !pluginOnly);
  const ids = operations.map(({ id }) => id);

  return [
    {
      name: 'wexa_desktop_invoke',
      description:
        'Invoke a reviewed Wexa-Desktop operation. Use wexa_control_describe for ids and argument shapes. Dangerous operations require confirm=true. This is an agent acknowledgement, not a user prompt.',
      inputSchema: objectOf(
        {
          operation: {
            ...text('IPC operation path, for example session/create or project/set.'),
            enum: ids,
          },
          args: {
            type: 'array',
            items: ANYTHING,
            description: 'Positional IPC arguments in the renderer API order.',
          },
          confirm: flag('Required acknowledgement for dangerous operations.'),
        },
        ['operation'],
      ),
      async run(given) {
        const { operation, args, confirm } = objectInput(given);
        if (typeof operation !== 'string' || !ids.includes(operation)) {
          throw new CodedError('NOT_FOUND', `operation is not exposed: ${operation}`);
        }
        const call = { operation, args: args as unknown[] | undefined, confirm: confirm === true };
        return { operation, result: await control.invoke(call) };
      },
    },
    {
      name: 'wexa_control_describe',
      description: 'Return the reviewed Wexa-Desktop operation catalog.',
      inputSchema: objectOf({}),
      run: async () =>
        operations.map(({ id, risk, description, argumentShape }) => ({
          id,
          risk,
          description,
          argumentShape,
        })),
    },
    ...Object.entries(NAMED_TOOLS).map((tool) => createNamedTool(control, tool)),
  ];
}
