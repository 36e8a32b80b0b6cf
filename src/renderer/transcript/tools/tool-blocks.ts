/*
 * Turns a tool call into the list of blocks that its opened body is drawn from. toolResultBlocks
 * is the way in: it has toolKindBlocks read the result by kind of tool, falls back to a generic
 * listing for results of unknown form, and adds the arguments where the result does not tell
 * enough. Arguments and results are untyped data, so the builders check their form and return an
 * empty array when it does not fit, which lets callers spread them without a test. blockCopyText
 * and hasToolDetails serve the same rows: one gives a block's text for copying, the other tells
 * whether there is something to open.
 */
import { languageForPath } from '#renderer/kit';
import { workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import type { DiffHunk } from '#shared/host';
import { filledText, type JsonRecord, listOf, record, stringOf, valueAsText } from '#shared/values';
import { taskControlToolKind, toolKind } from '../projection/tool-names.ts';
import { toolSummaryArgKey } from '../projection/tool-summaries.ts';
import { editHunks } from './edit-hunks.ts';
import { failedImagesOf, filmOf, generatedImagesOf } from './generated-image-list.ts';
import { numberOf, textResult, toolResultValue } from './tool-result.ts';

/** The role of a part of a call's body, which is also its heading. */
export type ToolBlockRole =
  | 'content'
  | 'written'
  | 'command'
  | 'stdout'
  | 'stderr'
  | 'diff'
  | 'files'
  | 'matches'
  | 'details'
  | 'notice'
  | 'error'
  | 'output'
  | 'input';

export interface CodeToolBlock {
  kind: 'code';
  role: ToolBlockRole;
  text: string;
  /** Empty for plain text. */
  lang: string;
  /**
   * Worked out by codeBlock from the language and the size of the text.
   */
  highlight: boolean;
  tone?: 'error';
  label?: string;
  /** The number of the first line, of what stands in a file. */
  firstLine?: number;
}

export interface FilesToolBlock {
  kind: 'files';
  role: 'files';
  paths: string[];
  /** How many were left out. */
  hidden: number;
  label?: string;
}

export interface MatchesToolBlock {
  kind: 'matches';
  role: 'matches';
  /**
   * Neighbouring matches in one file share a group. A path can therefore occur in more than one
   * group, so it does not serve as a unique key.
   */
  groups: { path: string; lines: { line: number; text: string }[] }[];
  /**
   * Counts matching lines, not files.
   */
  hidden: number;
  label?: string;
}

export interface FieldsToolBlock {
  kind: 'fields';
  role: ToolBlockRole;
  rows: { label: string; value: string }[];
  label?: string;
}

export interface NoteToolBlock {
  kind: 'note';
  role: 'error' | 'notice';
  text: string;
  code?: string;
  label?: string;
}

/** The changes that an edit is about to make. */
export interface DiffToolBlock {
  kind: 'diff';
  role: 'diff';
  hunks: DiffHunk[];
  lang: string;
  /** The edit as the agent has written it. */
  text: string;
  label?: string;
}

/** One section of a call's body. */
export type ToolResultBlock =
  | CodeToolBlock
  | FilesToolBlock
  | MatchesToolBlock
  | FieldsToolBlock
  | NoteToolBlock
  | DiffToolBlock;

/** Longer code stays plain: it is there to be looked at, not to be read. */
const HIGHLIGHT_MAX_CHARS = 100_000;
const HIGHLIGHT_MAX_LINES = 800;
/**
 * Holds for paths, matches and counts alike. For matches it limits the lines over all groups
 * together.
 */
const MAX_LISTED_ITEMS = 200;
const INLINE_FIELD_MAX_CHARS = 120;
/** The card of the change shows these. */
const HIDDEN_DETAIL_KEYS = ['review'];

/**
 * An empty text counts as one line, and a final newline adds one: 'a\n' gives 2.
 */
const lineCount = (text: string) => text.split('\n').length;

export function codeBlock(
  role: ToolBlockRole,
  text: string,
  lang = '',
  more: Pick<CodeToolBlock, 'tone' | 'label' | 'firstLine'> = {},
): CodeToolBlock {
  // Both limits must hold. A single line of 150,000 characters stays plain, and so do 900 short
  // lines.
  const isShort = text.length <= HIGHLIGHT_MAX_CHARS && lineCount(text) <= HIGHLIGHT_MAX_LINES;
  return { kind: 'code', role, text, lang, highlight: lang !== '' && isShort, ...more };
}

/** A block of code for a text that is there. */
const codeBlocks = (text: unknown, ...[role, ...more]: [ToolBlockRole, string?, object?]) =>
  filledText(text) ? [codeBlock(role, String(text), ...more)] : [];

/**
 * An empty array passes too, which pictureRows relies on for a picture without source images.
 */
const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

function filesBlock(paths: unknown, label?: string): FilesToolBlock[] {
  // One entry that is not a string rejects the whole list, so a mixed array is left for another
  // builder instead of being shown in part.
  if (!isTextList(paths) || paths.length === 0) return [];
  // With 230 paths, 200 are listed and hidden is 30.
  return [
    {
      kind: 'files',
      role: 'files',
      paths: paths.slice(0, MAX_LISTED_ITEMS),
      hidden: Math.max(0, paths.length - MAX_LISTED_ITEMS),
      ...(label && { label }),
    },
  ];
}

const pathIn = (entry: JsonRecord | undefined) =>
  filledText(entry?.path) ?? filledText(entry?.file);

function matchGroupsBlock(entries: unknown, label?: string): MatchesToolBlock[] {
  const groups: MatchesToolBlock['groups'] = [];
  let count = 0;
  for (const value of listOf(entries)) {
    const entry = record(value);
    const path = pathIn(entry);
    const line = numberOf(entry?.line);
    // Entries without a path or a line number are passed over before the count, so they never show
    // up in hidden.
    if (!path || line === undefined) continue;
    count += 1;
    // Goes on instead of stopping, because the count has to reach the end for hidden to be right.
    if (count > MAX_LISTED_ITEMS) continue;
    // Looks at the last group only, which keeps the order of the matches: paths a, a, b, a give
    // three groups.
    if (groups.at(-1)?.path !== path) groups.push({ path, lines: [] });
    groups.at(-1)?.lines.push({ line, text: filledText(entry?.text) ?? '' });
  }
  if (groups.length === 0) return [];
  const hidden = Math.max(0, count - MAX_LISTED_ITEMS);
  return [{ kind: 'matches', role: 'matches', groups, hidden, ...(label && { label }) }];
}

function fieldsBlock(role: ToolBlockRole, rows: FieldsToolBlock['rows']): FieldsToolBlock[] {
  return rows.length > 0 ? [{ kind: 'fields', role, rows }] : [];
}

function countsBlock(counts: unknown): FieldsToolBlock[] {
  const rows = listOf(counts)
    .slice(0, MAX_LISTED_ITEMS)
    .flatMap((value) => {
      const entry = record(value);
      const path = pathIn(entry);
      const count = numberOf(entry?.count);
      return path && count !== undefined ? [{ label: path, value: String(count) }] : [];
    });
  return fieldsBlock('matches', rows);
}

/** The state of each subagent, from a call that looks after them. */
function delegationSummaryBlock({ delegations, stopped }: JsonRecord): FieldsToolBlock[] {
  const rows = [...listOf(delegations), ...listOf(stopped)].flatMap((value) => {
    const entry = record(value);
    const label = filledText(entry?.agent) ?? filledText(entry?.delegationId);
    if (!entry || !label) return [];
    const [startedAt, completedAt] = [numberOf(entry.startedAt), numberOf(entry.completedAt)];
    const parts = [filledText(entry.status)];
    // A duration needs both times, so a subagent still at work shows none. Times of 1,000 and
    // 4,600 ms are 3.6 seconds and read '4s'.
    if (startedAt !== undefined && completedAt !== undefined) {
      parts.push(`${Math.max(0, Math.round((completedAt - startedAt) / 1000))}s`);
    }
    if (numberOf(entry.turns) !== undefined) parts.push(`${entry.turns} turns`);
    return [{ label, value: parts.filter(Boolean).join(' · ') }];
  });
  return fieldsBlock('details', rows);
}

/** Pictures that are to be made: what each shows, how many of it, and what they go by. */
function pictureRows(value: unknown): FieldsToolBlock['rows'] | undefined {
  const items = listOf(value).map(record);
  const rows = items.flatMap((item, index) => {
    // Count and images may be missing. An entry that is no record becomes an empty one here and
    // then fails the test for a prompt.
    const { prompt, count = 1, images = [], ...others } = item ?? {};
    const isPicture = typeof prompt === 'string' && isTextList(images);
    // A key besides these three rules the entry out, since the row would have no place to show it.
    if (!isPicture || Object.keys(others).length > 0) return [];
    // A prompt 'a cat' with count 2 and images ['a.png'] reads 'a cat × 2 ← a.png'. A count of 1
    // is not mentioned.
    const parts = [
      prompt,
      count !== 1 && `× ${stringOf(count)}`,
      images.length > 0 && `← ${images.join(', ')}`,
    ];
    return [{ label: String(index + 1), value: parts.filter(Boolean).join(' ') }];
  });
  // All or nothing: if one entry is no picture, the caller shows the whole value in another form,
  // so that no entry is lost.
  return rows.length > 0 && rows.length === items.length ? rows : undefined;
}

/** Any record: what is short in one list, what is long below it. */
export function fieldBlocks(fields: JsonRecord, role: ToolBlockRole): ToolResultBlock[] {
  const rows: FieldsToolBlock['rows'] = [];
  const blocks: ToolResultBlock[] = [];
  for (const [label, value] of Object.entries(fields)) {
    // Null counts as missing, but 0 and false are kept and get a row.
    if (value === undefined || value === null || HIDDEN_DETAIL_KEYS.includes(label)) continue;
    const pictures = pictureRows(value);
    if (typeof value === 'string') {
      // A string of 120 characters still fits in a row; one of 121, or one with a line break, gets
      // its own block. An empty string is dropped.
      const isLong = value.includes('\n') || value.length > INLINE_FIELD_MAX_CHARS;
      // The field's name is used as if it were a path, so a field named like a file is highlighted
      // in that file's language.
      if (isLong) blocks.push(codeBlock(role, value, languageForPath(label), { label }));
      else if (value) rows.push({ label, value });
    } else if (typeof value === 'number' || typeof value === 'boolean') {
      rows.push({ label, value: String(value) });
    } else if (pictures) {
      blocks.push(...fieldsBlock(role, pictures));
    } else if (!Array.isArray(value) || value.length > 0) {
      // A list of strings becomes files, a list of records with path and line becomes matches;
      // whatever is neither is shown as JSON. An empty array never gets here.
      const [listed] = [...filesBlock(value, label), ...matchGroupsBlock(value, label)];
      blocks.push(listed ?? codeBlock(role, valueAsText(value), 'json', { label }));
    }
  }
  // The short fields come first, whatever their place in the record; the long ones follow in their
  // own order.
  return [...fieldsBlock(role, rows), ...blocks];
}

/**
 * Only the tool's name, arguments and result must be there, so blocks can be built for a call that
 * is not a whole message.
 */
type Call = Pick<TranscriptMessage, 'toolName' | 'toolArgs' | 'toolResult'> &
  Partial<TranscriptMessage>;

export interface ToolBlocksOptions {
  /** The row says it already. */
  hideSummaryArg?: boolean;
  /** The subagent's report is shown elsewhere. */
  hideDelegateReport?: boolean;
}

const fileLanguage = (...paths: unknown[]) =>
  languageForPath(paths.map(filledText).find(Boolean) ?? '');

function editBlocks(message: Call, args: JsonRecord): ToolResultBlock[] {
  const ops = filledText(args.ops);
  // An edit for which the store has a workspace change gives no block here.
  if (!ops || workspaceChangeOf(message as TranscriptMessage)) return [];
  const hunks = editHunks(ops);
  // Operations that do not parse into hunks are shown as the agent wrote them.
  if (!hunks) return [codeBlock('input', ops)];
  return [{ kind: 'diff', role: 'diff', hunks, lang: fileLanguage(args.path), text: ops }];
}

function delegateBlocks(
  message: Call,
  args: JsonRecord,
  result: JsonRecord,
  { hideDelegateReport }: ToolBlocksOptions,
): ToolResultBlock[] {
  const told = textResult(message);
  if (taskControlToolKind(message.toolName)) {
    return [...codeBlocks(told?.trim(), 'output', 'markdown'), ...delegationSummaryBlock(result)];
  }
  // Takes out the fields that are not to be listed as details. The error is among them because
  // toolKindBlocks has already made a note of it; left in, it would show twice.
  const { agent, error, modelId, thinkingLevel, ...details } = result;
  return [
    ...codeBlocks(args.task, 'input', 'markdown', { label: 'task' }),
    ...(hideDelegateReport ? [] : codeBlocks(told, 'output', 'markdown')),
    ...fieldBlocks(details, 'details'),
  ];
}

/** The parts worth showing for this kind of call; nothing where the kind is not known. */
function kindBlocks(
  message: Call,
  args: JsonRecord,
  result: JsonRecord,
  options: ToolBlocksOptions,
): ToolResultBlock[] {
  switch (toolKind(message.toolName)) {
    case 'read': {
      const firstLine = (numberOf(result.offset) ?? 0) + 1;
      const lang = fileLanguage(result.path, args.path);
      return codeBlocks(result.content, 'content', lang, { firstLine });
    }
    case 'write':
      return codeBlocks(args.content, 'written', fileLanguage(args.path, result.path));
    case 'edit':
      return [
        ...editBlocks(message, args),
        ...listOf(result.warnings).flatMap((text): NoteToolBlock[] =>
          typeof text === 'string' ? [{ kind: 'note', role: 'notice', text }] : [],
        ),
      ];
    case 'run': {
      // args.cmd is passed on unchecked, as codeBlocks drops what is not a filled text.
      const command = options.hideSummaryArg ? undefined : (filledText(args.command) ?? args.cmd);
      // A stdout that is a string wins even when empty, so output is used only by results that
      // have no stdout.
      const output = typeof result.stdout === 'string' ? result.stdout : result.output;
      return [
        ...codeBlocks(command, 'command', 'bash'),
        ...codeBlocks(output, 'stdout'),
        ...codeBlocks(result.stderr, 'stderr', '', { tone: 'error' }),
      ];
    }
    case 'list':
      return filesBlock(Array.isArray(result.matches) ? result.matches : result.files);
    case 'search': {
      // Takes the first form that yields something, in this order: matching lines, then files,
      // then counts per file.
      const [block] = [
        ...matchGroupsBlock(result.matches),
        ...filesBlock(result.files),
        ...countsBlock(result.counts),
      ];
      return block ? [block] : [];
    }
    case 'delegate':
      return delegateBlocks(message, args, result, options);
    default:
      return [];
  }
}

/** Shows a result of an unknown form. */
function anyResult(value: unknown): ToolResultBlock[] {
  if (value === undefined || value === null) return [];
  // Text made up of white space alone counts as no result.
  if (typeof value === 'string') return value.trim() ? [codeBlock('output', value)] : [];
  const fields = record(value);
  return fields
    ? fieldBlocks(fields, 'details')
    : [codeBlock('output', valueAsText(value), 'json')];
}

function toolKindBlocks(message: Call, args: JsonRecord, options: ToolBlocksOptions) {
  const value = toolResultValue(message);
  // A result that is no record is read as an empty one, so the lookups below find nothing; the raw
  // value is kept for anyResult.
  const result = record(value) ?? {};
  const error = filledText(result.error);
  const code = filledText(result.code);
  const blocks: ToolResultBlock[] = [
    ...(error
      ? [{ kind: 'note', role: 'error', text: error, ...(code && { code }) } as const]
      : []),
    ...kindBlocks(message, args, result, options),
  ];
  const notice = filledText(result.notice);
  // A notice alone does not count as content. For a result of unknown form the list stays empty,
  // and anyResult then lists the notice among the other fields.
  if (notice && blocks.length > 0) blocks.push({ kind: 'note', role: 'notice', text: notice });
  // A command that printed nothing keeps an empty body here instead of having its raw result
  // listed.
  const isCommand =
    toolKind(message.toolName) === 'run' &&
    Boolean(filledText(args.command) ?? filledText(args.cmd));
  // Pictures and films stand below the turn. Where none was made, the result says more.
  const isMade = generatedImagesOf(message).length > 0 || filmOf(message) !== undefined;
  // One failed image is enough to let the raw result through, even if others were made.
  const isShown = isMade && failedImagesOf(message).length === 0;
  return blocks.length > 0 || isCommand || isShown ? blocks : anyResult(value);
}

/** The body of a call: what it gave back, and what it was given where that says more. */
export function toolResultBlocks(
  message: Call,
  options: ToolBlocksOptions = {},
): ToolResultBlock[] {
  const { toolName, toolArgs } = message;
  const answers = toolName === 'Ask' && textResult(message);
  // Each question stands there with what the user has answered.
  if (answers) return [codeBlock('output', answers)];
  const args = record(toolArgs);
  const blocks = toolKindBlocks(message, args ?? {}, options);
  const kind = toolKind(toolName);
  // Set only when the row already shows that argument, which is then not repeated in the body.
  const summaryKey = options.hideSummaryArg ? toolSummaryArgKey(toolName, args) : undefined;
  // These calls need no list of arguments: a delegate's blocks include its task, and a command
  // that stands in the row is already told.
  if (!args || kind === 'delegate' || (kind === 'run' && summaryKey)) return blocks;
  // Notes do not count as telling: a read that failed with just an error also lists its arguments.
  // The three kinds named here list them even beside a full result.
  const isTold =
    blocks.some((block) => block.kind !== 'note') && !['use', 'fork', 'fetch'].includes(kind);
  if (isTold) return blocks;
  // Copies the arguments without the one in the row, leaving the message itself unchanged.
  const { [summaryKey ?? '']: _, ...others } = args;
  return [...blocks, ...fieldBlocks(others, 'input')];
}

/** The text that a block's copy button copies. */
export function blockCopyText(block: ToolResultBlock): string {
  switch (block.kind) {
    case 'code':
    case 'diff':
      return block.text;
    case 'files':
      return block.paths.join('\n');
    case 'matches':
      // Repeats the path on each line, as in 'src/a.ts:12: text', so that a single copied line
      // still says where it is from. Matches that were left out are not copied.
      return block.groups
        .flatMap(({ path, lines }) => lines.map(({ line, text }) => `${path}:${line}: ${text}`))
        .join('\n');
    case 'fields':
      return block.rows.map(({ label, value }) => `${label}: ${value}`).join('\n');
    case 'note':
      return block.code ? `${block.code}: ${block.text}` : block.text;
  }
}

/** Whether a call's row has anything to open to. */
export function hasToolDetails(message: Call, options: ToolBlocksOptions = {}): boolean {
  const { toolName, toolResult, toolArgs } = message;
  // Many commands say nothing when all went well.
  if (toolKind(toolName) === 'run' && options.hideSummaryArg) {
    // Such a command can end up with an empty body, so only building the blocks tells whether
    // there is one. Other calls get the cheaper test below.
    return toolResultBlocks(message, options).length > 0;
  }
  const says = (value: unknown) => {
    // A record without keys says nothing, whereas 0 and false do.
    const fields = record(value);
    return fields ? Object.keys(fields).length > 0 : value !== undefined && value !== null;
  };
  // An empty text would pass as a value, so it is ruled out first. Arguments alone are enough to
  // make the row open.
  return (toolResult !== '' && says(toolResult)) || says(toolArgs);
}
