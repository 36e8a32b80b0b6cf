import type { Contributions, PluginTool } from '#main/contributions';
import { pluginToolName } from '#shared/plugins';
import type { ContributedFacts } from '#shared/tools';
import { record, textOf } from '#shared/values';
import { apiError, denied, invalid } from './api-error.ts';
import { MAX_LABEL_LENGTH, shortText } from './arguments.ts';
import type { Handlers } from './handler.ts';

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
const done = { ok: true };

/** The values of the argument `action` that may run while the agent plans, as the plugin names them. */
function normalizePlanSafeActions(name: string, given: unknown, schema: unknown): string[] {
  const subject = `plugin tool ${name} planSafeActions`;
  if (given === undefined || given === null) return [];
  if (!Array.isArray(given)) throw invalid(`${subject} must be a string array`);
  if (!given.every((entry) => typeof entry === 'string' && entry !== '')) {
    throw invalid(`${subject} entries must be non-empty strings`);
  }
  const known = record(record(record(schema)?.properties)?.action)?.enum;
  if (Array.isArray(known) && known.every((entry) => typeof entry === 'string')) {
    const stranger = given.find((entry) => !known.includes(entry));
    if (stranger !== undefined) {
      throw invalid(`${subject} entry ${stranger} is not in the schema action enum`);
    }
  }
  return [...new Set<string>(given)];
}

function assertActionAllowed(name: string, actions: string[], args: unknown, mode?: string): void {
  if (mode !== 'plan' && mode !== 'goal') return;
  const action = record(args)?.action;
  if (typeof action === 'string' && actions.includes(action)) return;
  const what =
    actions.length === 0
      ? `is not available in ${mode} mode`
      : `action ${JSON.stringify(action)} is not allowed in ${mode} mode`;
  throw denied(`plugin tool ${name} ${what}`);
}

/** More than anybody could choose from. No permission holds them back. */
const MAX_COMMANDS = 500;
const MAX_KEYWORDS = 50;

/**
 * Characters of all tools of a plugin together, as JSON: as many as an MCP server may have. They go
 * along with each prompt.
 */
const MAX_TOOLS_LENGTH = 512 * 1024;

export type RegistrationHandlers = Handlers<'commands'> &
  Pick<Handlers, 'agent.registerTool' | 'agent.unregisterTool'>;

/** Commands for the user and tools for the agent. They go with the run that has registered them. */
export function createRegistrationHandlers({
  contributions,
}: {
  contributions: Contributions;
}): RegistrationHandlers {
  /** The ids "a.b" and "a_b" make the same names. A session would run one plugin for the other. */
  function assertFree(toolName: string, pluginId: string): void {
    const owner = contributions.find('tools', toolName)?.pluginId;
    if (owner === undefined || owner === pluginId) return;
    throw apiError('CONFLICT', `${toolName} belongs to another plugin: ${owner}`);
  }

  function assertRoom(tool: PluginTool) {
    const others = contributions
      .list('tools')
      .filter(({ pluginId, fullName }) => pluginId === tool.pluginId && fullName !== tool.fullName);
    if (JSON.stringify([...others, tool]).length <= MAX_TOOLS_LENGTH) return;
    const limit = `at most ${MAX_TOOLS_LENGTH} characters`;
    throw apiError('LIMIT_EXCEEDED', `a plugin may describe its tools in ${limit}`);
  }

  return {
    'commands.register'({ run }, given) {
      const { id: givenId, title, category, keywords } = record(given) ?? {};
      const id = textOf(givenId);
      if (!id) throw invalid('command.id is required');
      if (id.length > MAX_LABEL_LENGTH) throw invalid('command.id is too long');
      const own = contributions.list('commands').filter(({ pluginId }) => pluginId === run.id);
      if (own.length >= MAX_COMMANDS && !own.some((command) => command.id === id)) {
        throw apiError('LIMIT_EXCEEDED', `a plugin may have at most ${MAX_COMMANDS} commands`);
      }
      // A command may replace another plugin's: otherwise the first to come could keep others from
      // loading.
      contributions.add('commands', run, {
        pluginId: run.id,
        id,
        title: shortText(title) || id,
        ...(textOf(category) && { category: shortText(category) }),
        keywords: texts(keywords).slice(0, MAX_KEYWORDS).map(shortText),
        async run() {
          await run.ask('command.run', { id });
        },
      });
      return done;
    },
    'commands.unregister'({ run }, id) {
      contributions.remove('commands', textOf(id), run);
      return done;
    },

    'agent.registerTool'({ run }, given) {
      const tool = record(given) ?? {};
      const { risk, planSafeActions } = tool;
      const name = textOf(tool.name);
      if (!name) throw invalid('tool.name is required');
      const description = textOf(tool.description);
      // Messages also carry bytes and dates. A service for models refuses every prompt with such a tool.
      const schema = record(JSON.parse(JSON.stringify(tool.schema ?? null)));
      const actions = normalizePlanSafeActions(name, planSafeActions, schema);
      const fullName = pluginToolName(run.id, name);
      assertFree(fullName, run.id);
      const added: PluginTool = {
        pluginId: run.id,
        fullName,
        description,
        ...(schema && { schema }),
        risk: risk as ContributedFacts['risk'],
        planSafeActions: actions,
        async execute(args, { signal, ...session }) {
          assertActionAllowed(name, actions, args, session.mode);
          return run.runTool(name, args, session, signal);
        },
      };
      assertRoom(added);
      contributions.add('tools', run, added);
      return done;
    },
    'agent.unregisterTool'({ run }, name) {
      const fullName = pluginToolName(run.id, textOf(name));
      if (contributions.find('tools', fullName)?.pluginId === run.id) {
        contributions.remove('tools', fullName);
      }
      return done;
    },
  };
}
