import './call-line.css';
import { isWebAddress } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from '#renderer/kit';
import { useAppStore, workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { legibleName } from '#shared/legible';
import {
  prettyToolName,
  TOOL_RUNNING_LABEL_KEYS,
  taskControlToolKind,
  toolKind,
} from '../projection/tool-names.ts';
import { toolCallSummary, toolSummaryArgValue } from '../projection/tool-summaries.ts';
import { agentNamesSummary, taskControlEntries } from './delegations.ts';
import { FileLink, ReferenceLink } from './file-link.tsx';
import { DiffCounts } from './review-change.tsx';
import { BlockCopyButton } from './tool-body.tsx';
import { toolResultChips } from './tool-chips.ts';
import {
  TASK_CONTROL_DONE_LABEL_KEYS,
  TASK_CONTROL_RUNNING_LABEL_KEYS,
  TOOL_CHIP_LABEL_KEYS,
  TOOL_DONE_LABEL_KEYS,
  TOOL_STATE_LABEL_KEYS,
} from './tool-labels.ts';
import { subjectOf, toolResultRecord } from './tool-result.ts';
import { toolState } from './tool-state.ts';
import { useContributedTitle } from './tool-title.ts';

/**
 * The name of a step in its row. A verb tells what happened, so a call that came to nothing is told
 * by its tool's name, like one for which there is no verb. Tools that plugins and servers have brought
 * are always named with their owner: only ours do what the verbs say.
 */
export function useCallName(message: TranscriptMessage): string {
  const { t } = useTranslator();
  const { toolName } = message;
  const title = useContributedTitle(toolName);
  const state = toolState(message);
  const isRunning = state === 'running';
  if (title) return title;
  const control = taskControlToolKind(toolName);
  if (control) {
    return t((isRunning ? TASK_CONTROL_RUNNING_LABEL_KEYS : TASK_CONTROL_DONE_LABEL_KEYS)[control]);
  }
  const kind = toolKind(toolName);
  const hasRun = state === 'done' || toolResultRecord(message).exitCode !== undefined;
  if (kind === 'use' || kind === 'fork' || !(isRunning || hasRun)) {
    return legibleName(prettyToolName(toolName)) || t('chat.tool');
  }
  return t((isRunning ? TOOL_RUNNING_LABEL_KEYS : TOOL_DONE_LABEL_KEYS)[kind]);
}

const FILE_KINDS = ['read', 'write', 'edit'];

interface CallSummaryProps {
  message: TranscriptMessage;
  agentName: string;
}

/** The subject of the call. */
function CallSummary({ message, agentName }: CallSummaryProps) {
  const { t } = useTranslator();
  const projectName = useAppStore((state) => state.workspace?.name) ?? './';
  const { toolName, toolArgs } = message;
  const kind = toolKind(toolName);
  const value = toolSummaryArgValue(toolName, toolArgs).trim();
  if (taskControlToolKind(toolName)) return <LookedAfter message={message} />;
  if (FILE_KINDS.includes(kind) && value) return <FileLink path={value} />;
  if (kind === 'fetch' && isWebAddress(value)) {
    return <ReferenceLink target={{ kind: 'url', url: value }} label={legibleName(value)} />;
  }
  const isPlain = kind === 'delegate' || kind === 'use' || kind === 'fork';
  // The name of a call without a verb says enough when no argument sums the call up.
  const given = isPlain && !value ? '' : toolCallSummary(toolName, toolArgs);
  const isProject = kind === 'list' && ['', '.'].includes(given);
  const subject = isPlain && subjectOf(message);
  const told =
    given && subject ? t('common.labelled', { label: given, value: subject }) : subject || given;
  const summary = isProject ? projectName : legibleName(told);
  return (
    <>
      {agentName && <span title={t('chat.subagentAgent')}>{agentName}</span>}
      {summary && (
        <bdi className={joinClassNames('tool-row-summary truncate', !isPlain && 'is-code')}>
          {summary}
        </bdi>
      )}
    </>
  );
}

/** The only call of a closed group, told as its own row would. */
export function CallPreview({ message }: { message: TranscriptMessage }) {
  return (
    <>
      <span>{useCallName(message)}</span>
      <CallSummary message={message} agentName="" />
    </>
  );
}

/** The subagents that a call has waited for, listed or stopped. */
function LookedAfter({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const entries = taskControlEntries(message);
  const count = entries.length;
  return (
    <>
      {count > 0 && <span className="tool-row-detail">{t('chat.subagentCount', { count })}</span>}
      <span className="truncate">{agentNamesSummary(entries)}</span>
    </>
  );
}

function ToolChips({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  return toolResultChips(message).map((chip) => (
    <span
      key={chip.role}
      className={joinClassNames('tool-chip tool-row-detail', chip.role === 'exit' && 'is-error')}
    >
      {t(TOOL_CHIP_LABEL_KEYS[chip.role], {
        ...('count' in chip && { count: chip.count }),
        ...('text' in chip && { range: chip.text, size: chip.text }),
      })}
    </span>
  ));
}

/** The state of a call in a word, where name and chips leave it open. */
function CallState({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const state = toolState(message);
  const isCommand = toolKind(message.toolName) === 'run';
  // The code that a command has ended with says that it failed.
  const isTold = isCommand
    ? state === 'failed' && typeof toolResultRecord(message).exitCode === 'number'
    : state === 'running' || state === 'done';
  return (
    !isTold && (
      <span className={`tool-row-state tool-row-detail is-${state === 'failed' ? 'error' : state}`}>
        {t(TOOL_STATE_LABEL_KEYS[state])}
      </span>
    )
  );
}

/** The part of a closed row behind the name of its call. */
export function CallLine(props: CallSummaryProps & { isAsked: boolean }) {
  const { message, agentName, isAsked } = props;
  const { t } = useTranslator();
  const { toolName, toolArgs } = message;
  const change = workspaceChangeOf(message);
  const command = toolKind(toolName) === 'run' && toolSummaryArgValue(toolName, toolArgs);
  return (
    <>
      <CallSummary message={message} agentName={agentName} />
      {change ? <DiffCounts {...change} /> : <ToolChips message={message} />}
      {!isAsked && <CallState message={message} />}
      {command && <BlockCopyButton text={command} label={t('chat.toolBlockCommand')} />}
    </>
  );
}
