import { type JsonRecord, record } from '#shared/values';
import type { ToolOffer } from '../chat/request.ts';

/** Names under which tools are offered for each purpose, the best first. */
const NAMES = {
  read: ['read', 'readfile'],
  list: ['list', 'listfiles', 'ls', 'glob'],
  find: ['glob', 'findfiles'],
  search: ['grep', 'search', 'searchfiles'],
  write: ['write', 'writefile', 'createfile'],
  edit: ['edit', 'editfile'],
  run: ['bash', 'shell', 'runcommand'],
  ask: ['ask', 'askuser', 'asktool', 'askuserquestion', 'askquestion'],
  plan: ['submitplan', 'submitgoal'],
  enterPlan: ['enterplan', 'enterplanmode'],
  delegate: ['task', 'subagent'],
  skill: ['skill'],
} as const;

export type Purpose = keyof typeof NAMES;

/** The values of a call, by meaning; the tool's schema decides under which names they go. */
export interface Values {
  path?: string;
  text?: string;
  pattern?: string;
  command?: string;
  from?: string;
  to?: string;
  /** The same change as a block that names what it searches for. */
  block?: string;
  task?: string;
  id?: string;
  plan?: string;
  question?: string;
  options?: string[];
  /** A few words that name the call; also serve where a tool wants a text of its own. */
  title: string;
}

const ARGUMENT_NAMES: Record<keyof Values, string[]> = {
  path: ['path', 'filepath', 'file', 'filename', 'directory', 'dir'],
  text: ['content', 'contents', 'text', 'filetext'],
  pattern: ['pattern', 'query', 'regex'],
  command: ['command', 'cmd', 'script'],
  from: ['oldstring', 'oldstr', 'oldtext', 'old', 'search', 'find'],
  to: ['newstring', 'newstr', 'newtext', 'new', 'replace', 'replacement'],
  block: ['ops', 'patch', 'diff'],
  task: ['task', 'prompt', 'instructions', 'message'],
  id: ['id'],
  plan: ['plan', 'goal', 'markdown', 'content', 'body', 'text'],
  question: ['question', 'prompt', 'text'],
  options: ['options', 'choices', 'answers'],
  title: ['title', 'label', 'name', 'description', 'summary', 'header'],
};

const plainName = (name: string) => name.toLowerCase().replace(/[^a-z]/g, '');

/** The offered tool that serves the purpose best. */
export function toolFor(purpose: Purpose, offers: ToolOffer[]): ToolOffer | undefined {
  const tails = offers.map((offer) => ({
    offer,
    tail: plainName(offer.name.split(/\.|__/).at(-1) ?? ''),
  }));
  for (const name of NAMES[purpose]) {
    const found = tails.find(({ tail }) => tail === name);
    if (found) return found.offer;
  }
  return undefined;
}

/**
 * The tools that serve in the present mode. Some applications offer others while the model plans;
 * those that always offer a way into planning say the mode in words.
 */
export function toolsWhile(planning: 'plan' | 'goal' | undefined, offers: ToolOffer[]) {
  const enter = toolFor('enterPlan', offers);
  if (!enter) return offers;
  const isOfUse = (name: string) =>
    !/^submit/i.test(name) || plainName(name) === `submit${planning}`;
  return offers.filter((offer) => (offer === enter ? !planning : isOfUse(offer.name)));
}

/** Arguments that say what `values` say, in the form that the schema asks for. */
export function argumentsFor(schema: JsonRecord, values: Values): JsonRecord {
  const required = Array.isArray(schema.required) ? schema.required : [];
  const result: JsonRecord = {};
  for (const [name, property] of Object.entries(record(schema.properties) ?? {})) {
    const value = argument(name, record(property) ?? {}, values, required.includes(name));
    if (value !== undefined) result[name] = value;
  }
  return result;
}

function argument(name: string, schema: JsonRecord, values: Values, required: boolean): unknown {
  const items = record(schema.items);
  const meant = (Object.keys(ARGUMENT_NAMES) as (keyof Values)[]).find(
    (meaning) => values[meaning] !== undefined && ARGUMENT_NAMES[meaning].includes(plainName(name)),
  );
  const value = meant && values[meant];
  if (Array.isArray(value)) {
    return items?.properties ? value.map((title) => argumentsFor(items, { title })) : value;
  }
  if (value !== undefined && schema.type !== 'object' && !items?.properties) {
    if (Array.isArray(schema.enum) && !schema.enum.includes(value)) return schema.enum[0];
    return schema.type === 'array' ? [value] : value;
  }
  if (!required) return undefined;
  if (items?.properties) return [argumentsFor(items, values)];
  if (Array.isArray(schema.enum)) return schema.enum[0];
  switch (schema.type) {
    case 'object':
      return argumentsFor(schema, values);
    case 'array':
      return [];
    case 'boolean':
      return false;
    case 'number':
    case 'integer':
      return schema.minimum ?? 1;
    default:
      return values.title;
  }
}
