/*
 * Gives a model the tools to hand out tasks, wait for them, list them and stop them. Task gets its
 * subagent through `start`; the others look in `delegations`, and those that take ids turn to
 * `earlier` for one it lacks. They share the `reported` mark: it is set when a report goes into a
 * result, and takes the delegation out of `unread`, from which TaskWait draws. So a report is
 * brought once, unless it is asked for by id.
 */
import * as z from 'zod';
import { messageOf } from '#shared/errors';
import type { SubagentDefinition } from '#shared/sidecar';
import { atWork, reportHead } from '../context/cut-off.ts';
import { type AgentTool, defineTool, type ToolOutcome } from '../tools/tool.ts';
import type { Delegations } from './delegations.ts';
import type { Delegation, Subagent } from './subagent.ts';

export interface TaskRequest {
  definition: SubagentDefinition;
  task: string;
  toolCallId: string;
  /** "provider/model" instead of the subagent's own. */
  model?: string;
  /** An earlier delegation whose work goes on. */
  resume?: string;
}

export interface TaskToolOptions {
  definitions: readonly SubagentDefinition[];
  /** Models that a task may ask for. */
  modelKeys: readonly string[];
  delegations: Delegations;
  /**
   * Resolves once the subagent is at work, not when it is done.
   */
  start(request: TaskRequest): Promise<Subagent>;
  /** A delegation from before the agent's program was started anew. */
  earlier(id: string): Promise<Delegation>;
  /**
   * Waits until one of them has finished (or all, when asked), and is cut short when the user
   * writes or wants the turn to stop.
   */
  wait(subagents: readonly Delegation[], timeoutMs?: number): Promise<void>;
}

const ids = z
  .array(z.string())
  .optional()
  .describe('Delegation ids; all that are running when left out.');

/**
 * For a running one the clock goes on to the present. From 10,000 to 72,400 ms makes `62 s`.
 */
const elapsed = ({ startedAt, completedAt = Date.now() }: Delegation['record']) =>
  `${Math.round((completedAt - startedAt) / 1000)} s`;

/**
 * Example: `running after 12 s, 3 turns, last used Read`. Once it has ended, the tool is left out.
 */
function stateOf({ record, running, lastToolName }: Delegation): string {
  const busy = running && lastToolName ? `, last used ${lastToolName}` : '';
  return `${record.status} after ${elapsed(record)}, ${record.turns} turns${busy}`;
}

const line = (subagent: Delegation) => `${subagent.id}: ${stateOf(subagent)}`;

const NONE =
  'No subagent is at work. For the report of one from before an interruption, call TaskWait with its id; Task with `resume` has it go on.';

/**
 * The text about delegations for the model: reports of the finished ones, the state of the rest.
 */
export function reports(subagents: readonly Delegation[]): string {
  if (subagents.length === 0) return NONE;
  return subagents
    .map((subagent) => {
      if (subagent.running) return line(subagent);
      // A side effect of building the text, so call `reports` only for text that the model will
      // get: TaskWait without ids doesn't bring a marked one again.
      subagent.reported = true;
      return `${reportHead(subagent.id)}${stateOf(subagent)}\n\n${subagent.report}`;
    })
    .join('\n\n');
}

const shown = (subagents: readonly Delegation[]) => subagents.map(({ record }) => record);

/** The result of a call about its delegation, from its first moment on. */
function outcome(subagent: Delegation, text: string): ToolOutcome {
  // Being stopped or aborted is no error of the call; the report itself says that the task did not
  // finish.
  const { status } = subagent.record;
  const isError = status === 'failed' || status === 'timed_out';
  return { text, details: subagent.record, ...(isError ? { isError } : {}) };
}

export function taskTools(options: TaskToolOptions): AgentTool[] {
  const { definitions, modelKeys, delegations, start, earlier, wait } = options;
  // `z.enum` needs at least one name, hence the split. Without definitions there is nobody to hand
  // a task to, and none of the tools is offered.
  const [first, ...others] = definitions.map(({ name }) => name);
  if (!first) return [];
  const catalogue = definitions.map(({ name, description }) => `- ${name}: ${description}`);

  /** The ones named, or else all of a kind. `faults` tells of those that can't be found. */
  const choose = async (ids: readonly string[] | undefined, usual: () => Delegation[]) => {
    // An empty list counts as no list.
    if (!ids?.length) return { chosen: usual(), faults: [] };
    // Settled one by one, so that an unknown id doesn't cost the others their reports. Of two ids
    // with one unknown, the result has one report and one error message; when none is found, the
    // first error fails the call.
    const found = await Promise.allSettled(ids.map((id) => delegations.get(id) ?? earlier(id)));
    const chosen = found.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
    const faults = found.flatMap((one) => (one.status === 'rejected' ? one.reason : []));
    if (chosen.length === 0) throw faults[0];
    return { chosen, faults: faults.map(messageOf) };
  };

  const task = defineTool({
    name: 'Task',
    description:
      'Hands a task to a subagent, which works by itself with a context of its own and answers with a report. Several calls in one reply work at the same time. Use it for work that stands by itself: searching through many files, a second opinion, separate parts of a large change. It knows nothing of this conversation.',
    arguments: z.object({
      // Some services take no long description of a tool, but one of an argument.
      agent: z.enum([first, ...others]).describe(catalogue.join('\n')),
      description: z.string().trim().min(1).describe('The task in three to six words.'),
      task: z
        .string()
        .trim()
        .min(1)
        .describe('Everything it has to know: the goal, paths, limits, and what to report.'),
      background: z
        .boolean()
        .optional()
        .describe('Go on with your own work meanwhile, and fetch the report with TaskWait.'),
      resume: z
        .string()
        .optional()
        .describe('Id of a finished delegation: the same subagent goes on with what it knows.'),
      ...(modelKeys.length > 0
        ? {
            model: z
              .string()
              .optional()
              .describe(
                `Only when the user asks for a certain model. One of: ${modelKeys.join(', ')}`,
              ),
          }
        : {}),
    }),
    async run({ agent, task, background, resume, ...more }, { toolCallId, update }) {
      const definition = definitions.find(({ name }) => name === agent);
      if (!definition) throw new Error(`There is no subagent "${agent}".`);
      const model = 'model' in more && typeof more.model === 'string' ? more.model : undefined;
      const subagent = await start({ definition, task, toolCallId, model, resume });
      // Sent before the wait, so that the delegation's record is out while the work still goes on.
      update(outcome(subagent, ''));
      if (!background) await wait([subagent]);
      // Still running means background, or a wait that was cut short; the report is then left for
      // TaskWait.
      if (subagent.running) return outcome(subagent, atWork(subagent.id, background));
      subagent.reported = true;
      return outcome(subagent, `Report of ${subagent.id}:\n\n${subagent.report}`);
    },
  });

  const taskWait = defineTool({
    name: 'TaskWait',
    description: 'Waits for subagents that work in the background, and brings their reports.',
    arguments: z.object({
      ids,
      timeoutSeconds: z.int().min(1).optional().describe('Come back by then in any case.'),
    }),
    async run({ ids, timeoutSeconds }) {
      // Unread ones belong here too: a background task may have ended before anyone waited for it.
      const usual = () => [...delegations.running, ...delegations.unread];
      const { chosen, faults } = await choose(ids, usual);
      // 30 becomes 30,000 ms; a missing value stays undefined. The choice is made before the wait,
      // so a task begun meanwhile isn't in it.
      await wait(chosen, timeoutSeconds && timeoutSeconds * 1000);
      const text = [reports(chosen), ...faults].join('\n\n');
      return { text, details: { delegations: shown(chosen) } };
    },
  });

  const taskList = defineTool({
    name: 'TaskList',
    description: 'Tells how far the subagents are, without waiting.',
    arguments: z.object({}),
    async run() {
      // Marks nothing as reported: a finished task stays in `unread` after a look at the list.
      const all = delegations.list();
      const text = all.map(line).join('\n') || NONE;
      return { text, details: { delegations: shown(all) } };
    },
  });

  const taskStop = defineTool({
    name: 'TaskStop',
    description: 'Ends subagents whose work is no longer needed.',
    arguments: z.object({ ids }),
    async run({ ids }) {
      const { chosen, faults } = await choose(ids, () => delegations.running);
      // All are told to stop before any is waited for, so they wind down side by side. The reports
      // come after that, else the state could still be `running`. One of an earlier turn has
      // nothing to stop and a settled `finished`, and just gives its report again.
      for (const subagent of chosen) subagent.stop();
      await Promise.all(chosen.map(({ finished }) => finished));
      const text = [reports(chosen), ...faults].join('\n\n');
      return { text, details: { stopped: shown(chosen) } };
    },
  });

  return [task, taskWait, taskList, taskStop];
}
