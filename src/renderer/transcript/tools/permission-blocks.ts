import { languageForPath } from '#renderer/kit';
import { filledText, record } from '#shared/values';
import { toolKind } from '../projection/tool-names.ts';
import { editHunks } from './edit-hunks.ts';
import { codeBlock, fieldBlocks, type ToolResultBlock } from './tool-blocks.ts';

/** Longer lines would have to be scrolled to be judged. */
const MAX_COLUMNS = 200;

/**
 * The arguments of a call in an order in which one can judge it before it runs: its target, and
 * then what it does there.
 */
export function permissionBlocks(toolName: string, preview: unknown): ToolResultBlock[] {
  const args = record(preview);
  if (!args) return [];
  const kind = toolKind(toolName);
  const key = { run: filledText(args.command) ? 'command' : 'cmd', write: 'content', edit: 'ops' }[
    kind as string
  ];
  const text = key && filledText(args[key]);
  if (!key || !text) return fieldBlocks(args, 'input');
  const { [key]: _, ...others } = args;
  const rest = fieldBlocks(others, 'input');
  if (kind === 'run') return [codeBlock('command', text, 'bash'), ...rest];
  const lang = languageForPath(filledText(args.path) ?? '');
  if (kind === 'write') return [...rest, codeBlock('written', text, lang)];
  const isNarrow = text.split('\n').every((line) => line.length <= MAX_COLUMNS);
  const hunks = isNarrow ? editHunks(text) : undefined;
  return [
    ...rest,
    hunks ? { kind: 'diff', role: 'diff', hunks, lang, text } : codeBlock('input', text),
  ];
}
