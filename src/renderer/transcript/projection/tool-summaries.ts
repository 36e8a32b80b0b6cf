import { cutText, record, valueAsText } from '#shared/values';
import { prettyToolName, type ToolKind, toolKind } from './tool-names.ts';

const PATH_KEYS = ['path', 'file_path', 'filePath'];

/** The arguments that say best what a call is about, the best first. */
const TOOL_SUMMARY_ARG_KEYS: Record<ToolKind, string[]> = {
  read: PATH_KEYS,
  write: PATH_KEYS,
  edit: PATH_KEYS,
  list: ['path', 'pattern', 'glob'],
  search: ['query', 'pattern', 'path'],
  run: ['command', 'cmd'],
  fetch: ['url', 'query'],
  fork: ['prompt', 'task', 'description', 'name'],
  delegate: ['description', 'agent'],
  use: ['command', 'cmd', ...PATH_KEYS, 'url', 'query', 'pattern', 'prompt', 'action'],
};

const SUMMARY_MAX_LENGTH = 220;

function argText(value: unknown): string {
  if (typeof value === 'string') return value;
  const isList = Array.isArray(value) && value.every((item) => typeof item === 'string');
  return isList ? value.join(', ') : '';
}

export function toolSummaryArgKey(name: string | undefined, args: unknown): string | undefined {
  const given = record(args);
  return given && TOOL_SUMMARY_ARG_KEYS[toolKind(name)].find((key) => argText(given[key]).trim());
}

/** The whole text of the argument that sums a call up. */
export function toolSummaryArgValue(name: string | undefined, args: unknown): string {
  const key = toolSummaryArgKey(name, args);
  return key === undefined ? '' : argText(record(args)?.[key]);
}

function clip(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= SUMMARY_MAX_LENGTH) return line;
  return `${cutText(line, SUMMARY_MAX_LENGTH - 1).trimEnd()}…`;
}

/** One line that says what a call is about; empty when its verb says it all. */
export function toolCallSummary(name: string | undefined, args: unknown): string {
  if (record(args)) {
    const summary = toolSummaryArgValue(name, args) || valueAsText(args);
    if (summary !== '{}') return clip(summary);
  }
  return toolKind(name) === 'use' ? prettyToolName(name) : '';
}
