/*
 * Ties the kinds, states and roles of calls to text keys and icons. Each table is a `Record` over
 * a union type, so a member added to the union fails the type check until it has an entry here.
 * The texts are keys, not words: components such as `ToolRow` pass them to `t` when they render.
 */
import {
  AgentIcon,
  BranchIcon,
  EditIcon,
  FetchIcon,
  FolderIcon,
  type Icon,
  ReadIcon,
  RunIcon,
  SearchIcon,
  ToolIcon,
} from '#renderer/kit';
import type { TextKey } from '#shared/texts';
import type { ToolKind, taskControlToolKind } from '../projection/tool-names.ts';
import type { ToolBlockRole } from './tool-blocks.ts';
import type { ToolResultChip } from './tool-chips.ts';
import type { ToolState } from './tool-state.ts';

/** Wording and icons for the rows of calls. */

export const TOOL_DONE_LABEL_KEYS: Record<ToolKind, TextKey> = {
  read: 'chat.toolRead',
  list: 'chat.toolListed',
  search: 'chat.toolSearched',
  write: 'chat.toolWrote',
  edit: 'chat.toolEdited',
  run: 'chat.toolRan',
  fetch: 'chat.toolFetched',
  fork: 'chat.toolUsed',
  delegate: 'chat.toolDelegated',
  use: 'chat.toolUsed',
};

/**
 * Taken from what `taskControlToolKind` returns, without null and undefined, so both tables below
 * follow that function.
 */
type TaskControlKind = NonNullable<ReturnType<typeof taskControlToolKind>>;

/**
 * The wording changes when the call ends: `wait` goes from `chat.subagentWaiting` to
 * `chat.subagentWaited`.
 */
export const TASK_CONTROL_RUNNING_LABEL_KEYS: Record<TaskControlKind, TextKey> = {
  wait: 'chat.subagentWaiting',
  list: 'chat.subagentListing',
  stop: 'chat.subagentStopping',
};

export const TASK_CONTROL_DONE_LABEL_KEYS: Record<TaskControlKind, TextKey> = {
  wait: 'chat.subagentWaited',
  list: 'chat.subagentListed',
  stop: 'chat.subagentStopped',
};

/**
 * `write` and `edit` share an icon and differ only in wording; `fork` and `use` share their done
 * wording and differ only in the icon.
 */
export const TOOL_ICONS: Record<ToolKind, Icon> = {
  read: ReadIcon,
  list: FolderIcon,
  search: SearchIcon,
  write: EditIcon,
  edit: EditIcon,
  run: RunIcon,
  fetch: FetchIcon,
  fork: BranchIcon,
  delegate: AgentIcon,
  use: ToolIcon,
};

/**
 * `ToolRow` turns to these only when the call has no task control status.
 */
export const TOOL_STATE_LABEL_KEYS: Record<ToolState, TextKey> = {
  running: 'chat.running',
  done: 'chat.toolCompleted',
  failed: 'chat.toolFailed',
  denied: 'chat.toolDenied',
  stopped: 'chat.subagentStatus.aborted',
};

/**
 * `ToolBlock` falls back to these when a block has no `label`.
 */
export const TOOL_BLOCK_LABEL_KEYS: Record<ToolBlockRole, TextKey> = {
  content: 'chat.toolBlockContent',
  written: 'chat.toolBlockWritten',
  command: 'chat.toolBlockCommand',
  stdout: 'chat.toolBlockStdout',
  stderr: 'chat.toolBlockStderr',
  diff: 'chat.toolBlockDiff',
  files: 'chat.toolBlockFiles',
  matches: 'chat.toolBlockMatches',
  details: 'chat.toolBlockDetails',
  notice: 'chat.toolBlockNotice',
  error: 'chat.toolBlockError',
  output: 'chat.toolOutput',
  input: 'chat.toolInput',
};

export const TOOL_CHIP_LABEL_KEYS: Record<ToolResultChip['role'], TextKey> = {
  exit: 'chat.toolChipExit',
  matches: 'chat.toolChipMatches',
  files: 'chat.toolChipFiles',
  replacements: 'chat.toolChipReplacements',
  lines: 'chat.toolChipLines',
  size: 'chat.toolChipSize',
  truncated: 'chat.toolChipTruncated',
  scratch: 'chat.toolChipScratch',
};
