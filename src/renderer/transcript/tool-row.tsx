/*
 * Draws one tool call as a line with icon, verb, summary and chips, and opens on a click to show
 * the call in full. ToolRow works out from the message whether the call runs, was refused or has
 * failed, and the helpers read the same message for the words. Nearly all of them go through
 * detailsOf, which makes a result of unknown shape readable. A call that runs a subagent shows
 * that agent's steps in place of its details, and the tool steps among them are ToolRows again.
 */
import './tool-row.css';
import { memo, type ReactNode, useId, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  AgentIcon,
  AlertIcon,
  DiffSheet,
  EditIcon,
  FetchIcon,
  FolderIcon,
  type Icon,
  joinClassNames,
  languageOfFile,
  ReadIcon,
  RunIcon,
  SearchIcon,
  Spinner,
  ToolIcon,
} from '#renderer/kit';
import { workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import type { ToolResultDetails } from '#shared/host';
import type { TextKey } from '#shared/texts';
import { record, valueAsText } from '#shared/values';
import { CallInput } from './call-input.tsx';
import { Markdown } from './markdown/index.ts';
import type { DelegateGroup } from './projection/delegates.ts';
import { formatDurationSeconds } from './projection/durations.ts';
import { prettyToolName, type ToolKind, toolKind } from './projection/tool-names.ts';
import {
  toolCallSummary,
  toolSummaryArgKey,
  toolSummaryArgValue,
} from './projection/tool-summaries.ts';

/** Each kind with its icon, and what it is called while it runs and afterwards. */
const KINDS: Record<ToolKind, [icon: Icon, running: TextKey, done: TextKey]> = {
  delegate: [AgentIcon, 'chat.toolDelegating', 'chat.toolDelegated'],
  fetch: [FetchIcon, 'chat.toolFetching', 'chat.toolFetched'],
  read: [ReadIcon, 'chat.toolReading', 'chat.toolRead'],
  list: [FolderIcon, 'chat.toolListing', 'chat.toolListed'],
  search: [SearchIcon, 'chat.toolSearching', 'chat.toolSearched'],
  write: [EditIcon, 'chat.toolWriting', 'chat.toolWrote'],
  edit: [EditIcon, 'chat.toolEditing', 'chat.toolEdited'],
  fork: [AgentIcon, 'chat.toolUsing', 'chat.toolUsed'],
  run: [RunIcon, 'chat.toolRunning', 'chat.toolRan'],
  use: [ToolIcon, 'chat.toolUsing', 'chat.toolUsed'],
};

/** What a row says of its call. Where no argument sums it up, the tool's name does. */
function summaryOf({ toolName, toolArgs }: TranscriptMessage, delegate?: DelegateGroup): string {
  // Opaque are tools of no special kind whose arguments hold none that could stand for the call.
  // They go by their readable name.
  const isOpaque = toolKind(toolName) === 'use' && !toolSummaryArgKey(toolName, toolArgs);
  const summary = isOpaque ? prettyToolName(toolName) : toolCallSummary(toolName, toolArgs);
  // An empty summary falls back to the subagent's name, then to the raw tool name, and at last to
  // an empty string.
  return summary || (delegate?.agentName ?? toolName ?? '');
}

/**
 * Results come in any shape, so each level is checked before it is read. The empty object lets
 * callers take fields apart even when there is no result yet.
 */
const detailsOf = ({ toolResult }: TranscriptMessage): ToolResultDetails =>
  record(record(toolResult)?.details) ?? {};

/** What a call told the model, when that was text. */
function toldText(content: unknown): string | undefined {
  // A plain string is taken as it is, and anything else that is not a list gives undefined.
  if (!Array.isArray(content)) return typeof content === 'string' ? content : undefined;
  const texts = content.map((block) => record(block)?.text);
  // One block without text makes the whole answer undefined, so that no part is dropped in
  // silence. Two blocks with a and b become two lines, and an empty list gives an empty string.
  return texts.every((text) => typeof text === 'string') ? texts.join('\n') : undefined;
}

/** The whole of what a call gave back, in words. */
function outputOf(message: TranscriptMessage): string {
  const { stdout, stderr, error } = detailsOf(message);
  // Blank streams are left out first, so they add no empty lines between the others.
  const streams = [stdout, stderr, error].filter((text) => text?.trim()).join('\n');
  const { toolResult = '' } = message;
  // The streams win over the text told to the model. An empty told text is kept as an answer, and
  // only undefined leads on to the raw value.
  return streams || (toldText(record(toolResult)?.content) ?? valueAsText(toolResult));
}

export function DiffCounts({ additions, deletions }: { additions: number; deletions: number }) {
  // A side with zero is not drawn, so 3 additions and 0 deletions show as +3. The label for screen
  // readers names both numbers.
  const { t } = useTranslator();
  return (
    <span role="img" aria-label={t('chat.reviewChangeCounts', { additions, deletions })}>
      {additions > 0 && <ins>+{additions}</ins>} {deletions > 0 && <del>−{deletions}</del>}
    </span>
  );
}

/** Why a call did not go through, where that was not its own fault. */
function refusalOf(message: TranscriptMessage): TextKey | undefined {
  const { code } = detailsOf(message);
  // Either the status of the message or the code in its details is enough. Denial is asked first
  // and so wins over a stop when both are set.
  if (message.toolStatus === 'denied' || code === 'TOOL_DENIED') return 'chat.toolDenied';
  const isStopped = message.status === 'aborted' || code === 'TOOL_ABORTED';
  return isStopped ? 'chat.subagentStatus.aborted' : undefined;
}

/** What a row tells in passing. */
function Chips({ message }: { message: TranscriptMessage }): ReactNode {
  const { t } = useTranslator();
  // One chip is shown at most, and the order below ranks them: changed lines, refusal, exit code,
  // failure, hits, files, and time last.
  const { exitCode, matches, files, count } = detailsOf(message);
  const change = workspaceChangeOf(message);
  if (change) return <DiffCounts {...change} />;
  const refusal = refusalOf(message);
  if (refusal) return t(refusal);
  // An exit code of 0 is falsy and passes on to the next test.
  if (exitCode) return t('chat.toolChipExit', { count: exitCode });
  if (message.isError) return t('chat.toolFailed');
  // An empty list is truthy, so a search without hits says 0. A given count goes before the length
  // of the list: with count 250 and 100 matches the chip says 250.
  if (matches) return t('chat.toolChipMatches', { count: count ?? matches.length });
  if (files) return t('chat.toolChipFiles', { count: count ?? files.length });
  const seconds = (message.toolDurationMs ?? 0) / 1000;
  // Short calls stay silent: 2999 ms shows nothing, 3000 ms shows the duration.
  return seconds >= 3 ? formatDurationSeconds(seconds) : null;
}

function Details({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const change = workspaceChangeOf(message);
  // A change without hunks has nothing to draw as a diff and goes on to the plain output.
  if (change && change.hunks.length > 0) {
    return <DiffSheet hunks={change.hunks} language={languageOfFile(change.path)} />;
  }
  const { toolName, toolArgs } = message;
  // A running call without output shows just its input. Once it has ended, a text saying that it
  // is complete fills the gap.
  const output = outputOf(message).trim();
  const isRunning = message.toolStatus === 'running';
  // For tools of a known kind the input is left out after the run if its main argument is one line
  // of fewer than 80 characters. At 80 or with a line break it is shown again.
  const kind = toolKind(toolName);
  // What fits into the row need not be said twice.
  const isSaid = kind !== 'use' && !/\n|.{80}/.test(toolSummaryArgValue(toolName, toolArgs));
  return (
    <>
      {(isRunning || !isSaid) && <CallInput toolName={toolName} args={toolArgs} />}
      {(output || !isRunning) && (
        <pre className="tool-row-content">{output || t('chat.toolCompleted')}</pre>
      )}
    </>
  );
}

/** What a subagent did, in the row of the call that runs it. */
function Delegate({ items }: DelegateGroup) {
  return (
    <div className="delegate">
      {items.map(({ kind, message }) => {
        // No delegate is passed on, so a nested row opens to its plain details.
        if (kind === 'tool') return <ToolRow key={message.id} message={message} />;
        // An empty text falls back to the message's error. The key below joins kind and id, since
        // a thought and a text may come from the same message.
        const text = kind === 'thinking' ? message.thinking : message.content;
        return (
          <div key={`${kind} ${message.id}`} className={`delegate-${kind}`}>
            <Markdown source={text || (message.error?.message ?? '')} />
          </div>
        );
      })}
    </div>
  );
}

/** The last lines of what a running command has put out so far. */
function LiveOutput({ message }: { message: TranscriptMessage }) {
  // The end is trimmed before the split, or a closing line break would use up one of the six
  // lines. Of ten lines, the fifth to the tenth remain, and without output nothing is drawn.
  const lines = outputOf(message).trimEnd().split('\n').slice(-6).join('\n');
  return lines && <pre className="tool-row-content">{lines}</pre>;
}

export interface ToolRowProps {
  message: TranscriptMessage;
  delegate?: DelegateGroup | undefined;
}

/** One call of a tool: what it did in a line, and all of it behind that. */
export const ToolRow = memo(function ToolRow({ message, delegate }: ToolRowProps) {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const contentId = useId();
  const isRunning = message.toolStatus === 'running';
  const kind = toolKind(message.toolName);
  // A refused call is not a failed one: it gets neither the alert icon nor the error class, even
  // if isError is set.
  const wasRefused = refusalOf(message) !== undefined;
  const hasFailed = message.isError === true && !wasRefused;
  const [KindIcon, running, done] = KINDS[kind];
  // A command that fails has still run.
  const isDone = !isRunning && !wasRefused && (!hasFailed || Boolean(detailsOf(message).exitCode));
  // The icon and the verb are decided apart. A command with isError and exit code 2 has the alert
  // icon beside the finished verb, while a failure without an exit code keeps the verb of a
  // running call.
  const RowIcon = hasFailed ? AlertIcon : KindIcon;
  // Live output is for commands alone, and just while the row is closed, since the opened row
  // shows the output in full.
  const isCommand = kind === 'run';
  return (
    <div
      className={joinClassNames(
        'tool-row',
        isRunning && 'status-running',
        hasFailed && 'status-error',
      )}
    >
      <button
        type="button"
        className="tool-row-header"
        aria-expanded={isOpen}
        aria-controls={isOpen ? contentId : undefined}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="in-margin">{isRunning ? <Spinner size={14} /> : <RowIcon />}</span>
        <span className="tool-row-verb">{t(isDone ? done : running)}</span>
        <span className="tool-row-summary truncate">{summaryOf(message, delegate)}</span>
        <span className="tool-row-chips tabular">
          <Chips message={message} />
        </span>
      </button>
      {isOpen && (
        <div id={contentId}>
          {delegate ? <Delegate {...delegate} /> : <Details message={message} />}
        </div>
      )}
      {!isOpen && isRunning && isCommand && <LiveOutput message={message} />}
    </div>
  );
});
