/*
 * Draws a call as a row that opens onto its blocks and, where a subagent did the work, onto the
 * steps of that subagent. `ToolRow` derives state, wording and summary from the message and hands
 * them to `StepRow`, with `CallBody` and `SubagentRun` as the content. The components nest: a step
 * of a subagent may be a `ToolRow` again, which then gets no delegate of its own. Messages are
 * compared by identity, so a changed message has to arrive as a new object for its row to follow.
 */
import './tool-row.css';
import { memo, useId, useMemo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { AgentIcon, StatusMark } from '#renderer/kit';
import { useAppStore, workspaceChangeOf } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { legible } from '#shared/legible';
import { cutText } from '#shared/values';
import { Markdown } from '../markdown/index.ts';
import type { DelegateGroup, DelegateItem } from '../projection/delegates.ts';
import { sameDelegateGroup } from '../projection/reuse.ts';
import { prettyToolName, taskControlToolKind, toolKind } from '../projection/tool-names.ts';
import { toolSummaryArgValue } from '../projection/tool-summaries.ts';
import { FollowedRows } from '../scrolling/followed-rows.tsx';
import { useRevealRequest } from '../search/search-target.ts';
import { AssistantErrorBlock } from './assistant-error.tsx';
import { CallLine, useCallName } from './call-line.tsx';
import { subagentAgentName, taskControlEntries, taskControlStatus } from './delegations.ts';
import { disclosureKey, useDisclosure } from './disclosure.tsx';
import { GeneratedImages } from './generated-images.tsx';
import { ReviewChangeBody } from './review-change.tsx';
import { StepRow } from './step-row.tsx';
import { ThinkingRow } from './thinking-row.tsx';
import { hasToolDetails, toolResultBlocks } from './tool-blocks.ts';
import { ToolBlocks } from './tool-body.tsx';
import { TOOL_ICONS, TOOL_STATE_LABEL_KEYS } from './tool-labels.ts';
import { toolState } from './tool-state.ts';
import { useContributedTitle } from './tool-title.ts';

export interface ToolRowProps {
  message: TranscriptMessage;
  /** The work of the call's subagent. */
  delegate?: DelegateGroup | undefined;
  /** Open until the user takes a hand. A call that has failed stays closed all the same. */
  autoOpen?: boolean | undefined;
  /** True when the call's pictures are shown elsewhere. */
  imagesInTurn?: boolean | undefined;
}

/**
 * Every prop of `ToolRowProps` has to be compared here, since a change in one left out would not
 * redraw the row. The delegate is left to `sameDelegateGroup`, so a new group object does not by
 * itself force a redraw.
 */
export const sameToolRowProps = (left: ToolRowProps, right: ToolRowProps): boolean =>
  left.message === right.message &&
  left.autoOpen === right.autoOpen &&
  left.imagesInTurn === right.imagesInTurn &&
  sameDelegateGroup(left.delegate, right.delegate);

/** The letters of a command that the narrowest row can show. */
const ROOM_IN_ROW = 60;
/** A tooltip covers what is below it. */
const ROOM_IN_TOOLTIP = 1500;

/** Whether the row shows all of what its call is about. */
const isInRow = (given: string) => given.length <= ROOM_IN_ROW && !given.includes('\n');

interface CallBodyProps {
  message: TranscriptMessage;
  hideSummaryArg: boolean;
  hideDelegateReport: boolean;
}

function CallBody({ message, hideSummaryArg, hideDelegateReport }: CallBodyProps) {
  // The options object is built inside the callback and the dependencies are its two booleans. An
  // object made outside on each render would defeat the memo.
  const blocks = useMemo(
    () => toolResultBlocks(message, { hideSummaryArg, hideDelegateReport }),
    [message, hideSummaryArg, hideDelegateReport],
  );
  const isCommand = toolKind(message.toolName) === 'run';
  // For a workspace change `ReviewChangeBody` takes the place of the blocks, and only the notes
  // among them are kept.
  if (workspaceChangeOf(message)) {
    return (
      <>
        <ReviewChangeBody message={message} />
        <ToolBlocks blocks={blocks.filter(({ kind }) => kind === 'note')} />
      </>
    );
  }
  return <ToolBlocks blocks={blocks} plain={isCommand} isLive={message.toolStatus === 'running'} />;
}

/** Whether the user is being asked about a call, or by it. The question shows all of it. */
function useIsAsked({ toolStatus, toolCallId }: TranscriptMessage): boolean {
  // The status is tested first, so requests are searched only for a running call. `flat` joins the
  // requests held under the separate keys, and one match in either collection is enough.
  return useAppStore(
    ({ pendingPermissions, pendingAsks }) =>
      toolStatus === 'running' &&
      [pendingPermissions, pendingAsks].some((requests) =>
        Object.values(requests)
          .flat()
          .some((request) => request.toolCallId === toolCallId),
      ),
  );
}

/** One call of a tool: what it did in a line, and all of it behind that. */
export const ToolRow = memo(function ToolRow(props: ToolRowProps) {
  const { message, delegate, autoOpen = false, imagesInTurn = false } = props;
  const { t } = useTranslator();
  // The default serves only the class name below; `toolState` reads the message itself and sees a
  // missing status as missing.
  const { id, toolName, toolStatus = 'success' } = message;
  const kind = toolKind(toolName);
  const KindIcon = TOOL_ICONS[kind];
  const state = toolState(message);
  const isRunning = state === 'running';
  const hasFailed = state === 'failed';
  const isAsked = useIsAsked(message);
  // The first argument is whether the row opens by itself. A call that waits for an answer gives
  // false even with `autoOpen`, as do failed, denied and stopped calls. Once the question is gone
  // and the call still runs, it turns true.
  const disclosure = useDisclosure(
    autoOpen && !isAsked && (isRunning || state === 'done'),
    useRevealRequest(id),
    disclosureKey('tool', id),
  );
  const name = useCallName(message);
  const given = toolSummaryArgValue(toolName, message.toolArgs);
  // An argument that fits the row is not repeated in the body: `npm test` has 8 characters and is
  // hidden there, while one of 61 characters, or any with a line break, is not.
  const hideSummaryArg = isInRow(given);
  const title = useContributedTitle(toolName);
  const control = taskControlStatus(taskControlEntries(message));
  // The status of a controlled task goes before the state of the call itself, both for the
  // eye-free status text and for the label of the row.
  const status = t(control ? `chat.subagentStatus.${control}` : TOOL_STATE_LABEL_KEYS[state]);
  // Tools that wait for, list or stop tasks can be of the kind `delegate` too, but they run no
  // subagent, so they get no agent name.
  const isSubagent = kind === 'delegate' && !taskControlToolKind(toolName);
  const agentName = isSubagent ? subagentAgentName({ message, ...(delegate && { delegate }) }) : '';
  // Parts may be empty, such as the agent name of an ordinary call; they are filtered out before
  // joining, so no stray commas remain.
  const label = [title || prettyToolName(toolName) || t('chat.tool'), agentName, status];
  // The delegate's report is hidden from the blocks as soon as the run has an `answer` item,
  // because that answer is drawn among the steps. Generated pictures stand beside the `StepRow`
  // rather than in its body, so they do not depend on its being open.
  return (
    <>
      <StepRow
        className={`status-${hasFailed ? 'error' : toolStatus}`}
        role="region"
        aria-label={t('common.labelled', {
          label: t('chat.toolCall'),
          value: label.filter(Boolean).join(', '),
        })}
        data-message-id={id}
        data-lit={isRunning || undefined}
        icon={hasFailed ? <StatusMark status="failed" label={status} /> : <KindIcon size={15} />}
        name={name}
        // The project's own folder is called ".", which says nothing alone.
        tooltip={given === '.' ? undefined : cutText(legible(given), ROOM_IN_TOOLTIP) || undefined}
        isRunning={isRunning}
        summary={
          <>
            <CallLine message={message} agentName={agentName} isAsked={isAsked} />
            <span className="sr-only" role="status">
              {status}
            </span>
          </>
        }
        disclosure={disclosure}
        canOpen={hasToolDetails(message, { hideSummaryArg }) || delegate !== undefined}
        collapseLabel={t('chat.collapseToolOutput')}
      >
        <CallBody
          message={message}
          hideSummaryArg={hideSummaryArg}
          hideDelegateReport={delegate?.items.some((item) => item.kind === 'answer') ?? false}
        />
        {delegate && <SubagentRun run={delegate} agentName={agentName} />}
      </StepRow>
      {!imagesInTurn && <GeneratedImages message={message} />}
    </>
  );
}, sameToolRowProps);

/**
 * A nested `ToolRow` gets the message alone, so it does not open by itself and shows its pictures
 * in place.
 */
const SubagentStep = memo(function SubagentStep({ kind, message }: DelegateItem) {
  if (kind === 'tool') return <ToolRow message={message} />;
  if (kind === 'thinking') {
    return <ThinkingRow message={message} streaming={message.status === 'streaming'} />;
  }
  // What is left is an answer. Blank text draws no Markdown, but the error block is rendered all
  // the same, so a failure without words can still show.
  return (
    <div className="subagent-answer" data-message-id={message.id}>
      {message.content.trim() && (
        <Markdown source={message.content} isGrowing={message.status === 'streaming'} />
      )}
      <AssistantErrorBlock message={message} />
    </div>
  );
});

/**
 * The kind is part of the key, so that a thinking step and an answer from the same message do not
 * collide. Spreading the item lets the memo compare its fields instead of the item object.
 */
export const SubagentSteps = ({ items }: { items: readonly DelegateItem[] }) =>
  items.map((item) => <SubagentStep key={`${item.kind}-${item.message.id}`} {...item} />);

/** The steps of a subagent, whose end stays in view. */
export function SubagentRunRows(props: { headingId: string; items: readonly DelegateItem[] }) {
  // `headingId` must be the id of a heading that the caller renders, as it gives the group its
  // accessible name.
  const { headingId, items } = props;
  return (
    <FollowedRows
      className="subagent-run-scroll"
      role="group"
      aria-labelledby={headingId}
      follows={items}
    >
      <SubagentSteps items={items} />
    </FollowedRows>
  );
}

/** The work of a subagent, within the row of the call that ran it. */
export function SubagentRun({ run, agentName }: { run: DelegateGroup; agentName: string }) {
  const { t } = useTranslator();
  const headingId = useId();
  // This return has to stay below the hooks, because React needs them to run in the same order on
  // every render, and a run can start empty and gain steps later.
  if (run.items.length === 0) return null;
  return (
    <section className="subagent-run">
      <h4 id={headingId}>
        <AgentIcon size={14} />
        {agentName ? t('chat.subagentWork', { agent: agentName }) : t('chat.subagentWorkUnnamed')}
        <span className="tool-row-detail">
          {t('chat.processingSteps', { count: run.items.length })}
        </span>
      </h4>
      <SubagentRunRows headingId={headingId} items={run.items} />
    </section>
  );
}
