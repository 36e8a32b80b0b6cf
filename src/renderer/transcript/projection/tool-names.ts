import type { TextKey } from '#shared/texts';
import { factsOf, type ToolKind } from '#shared/tools';

export type { ToolKind };

/** The verb for a tool's work while it runs. */
export const TOOL_RUNNING_LABEL_KEYS: Record<ToolKind, TextKey> = {
  delegate: 'chat.toolDelegating',
  fetch: 'chat.toolFetching',
  read: 'chat.toolReading',
  list: 'chat.toolListing',
  search: 'chat.toolSearching',
  write: 'chat.toolWriting',
  edit: 'chat.toolEditing',
  fork: 'chat.toolUsing',
  run: 'chat.toolRunning',
  use: 'chat.toolUsing',
};

/** Tools of other makers count too: a name belongs to the first kind that it ends with. */
const KIND_ENDINGS: [kind: ToolKind, endings: string[]][] = [
  ['fetch', ['websearch', 'searchquery', 'fetch', 'http', 'browser']],
  ['read', ['read', 'readfile', 'fileread']],
  ['list', ['glob', 'list', 'listfiles', 'findfiles']],
  ['search', ['grep', 'rg', 'search', 'searchfiles']],
  ['write', ['write', 'writefile', 'createfile']],
  ['edit', ['edit', 'editfile', 'applypatch', 'patch']],
  ['fork', ['fork', 'forkagent', 'forktask', 'forksession']],
  ['run', ['bash', 'shell', 'exec', 'execcommand', 'runcommand', 'terminal']],
];

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '');
/** The name without the server or plugin before its last point. */
const ownName = (name: string) => plain(name.slice(name.lastIndexOf('.') + 1));

/** Asked for every row of a transcript, about the same few names. */
const subagentTools = new Map<string, boolean>();

/** The tools that start a subagent, or wake one up again. */
export function isSubagentToolName(name = ''): boolean {
  let isSubagent = subagentTools.get(name);
  if (isSubagent === undefined) {
    isSubagent = ['task', 'subagent'].includes(ownName(name));
    subagentTools.set(name, isSubagent);
  }
  return isSubagent;
}

/** The tools that look after subagents at work. */
export function taskControlToolKind(name = ''): 'wait' | 'list' | 'stop' | undefined {
  switch (ownName(name)) {
    case 'taskwait':
      return 'wait';
    case 'tasklist':
      return 'list';
    case 'taskstop':
      return 'stop';
    default:
      return undefined;
  }
}

export function toolKind(name = ''): ToolKind {
  const { row } = factsOf(name);
  if (row) return row;
  if (isSubagentToolName(name) || taskControlToolKind(name)) return 'delegate';
  const whole = plain(name);
  const found = KIND_ENDINGS.find(([, endings]) => endings.some((end) => whole.endsWith(end)));
  return found?.[0] ?? 'use';
}

/** A tool's name for people: "read_file" is "Read File". */
export function prettyToolName(name = ''): string {
  return name
    .replace(/^plugin[_-]/i, '')
    .replace(/[_-]+/g, ' ')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .trim()
    .replace(/(?<!\S)\S/g, (first) => first.toUpperCase());
}
