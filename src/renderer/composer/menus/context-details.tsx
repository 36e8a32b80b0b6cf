/*
 * Fills the popup behind the context chip with figures about the tokens used, the speed of the
 * reply, the tools and the last compaction. The share of the context comes in as a prop from the
 * chip, so both show the same numbers, while the rest is worked out by `contextUsageSummary` from
 * the messages and models in the store. The button at the end asks the store to compact the
 * context. The default export lets the component be loaded lazily.
 */
import { type ReactNode, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { toolUsageByName } from '#renderer/transcript';
import type { CompactionMark } from '#shared/chat';
import { formatTokenCount, positiveTokenCount } from '#shared/models';
import { useBlockedReason } from '../state/blocked-reason.ts';
import { useComposer } from '../state/composer-context.ts';
import { contextUsageSummary } from './context-summary.ts';
import {
  type ContextUsage,
  contextUsageDisplay,
  normalizeContextUsageDisplay,
  percentOfTotal,
  usageTokenTotal,
} from './context-usage.ts';

/**
 * One shared array for sessions without compactions, so that the fallback is the same object on
 * each render.
 */
const NO_MARKS: CompactionMark[] = [];

function Figure({
  label,
  title,
  children,
}: {
  label: string;
  title?: string;
  children: ReactNode;
}) {
  return (
    <div>
      <dt>{label}</dt>
      <dd title={title}>{children}</dd>
    </div>
  );
}

function tokensPerSecond(tokens: number | undefined, duration: number | undefined) {
  const [count, time] = [positiveTokenCount(tokens), duration ?? 0];
  // The duration is in milliseconds: 1200 tokens in 8000 ms are 1200 / 8 = 150 per second. A
  // missing or zero count, or a duration that is missing, zero or infinite, gives undefined, which
  // is shown as unavailable and not as a speed of 0.
  return count && time > 0 && Number.isFinite(time) ? Math.round(count / (time / 1000)) : undefined;
}

/** The parts that fill the context. */
export default function ContextDetails({ usage: context }: { usage: ContextUsage }) {
  const { t } = useTranslator();
  const { session, runActive, controlsBlocked } = useComposer();
  const messages = useAppStore((state) => state.messages);
  const providerModels = useAppStore((state) => state.providerModels);
  const providers = useAppStore((state) => state.providers);
  const marks = useAppStore((state) => state.sessionCompactions[session?.id ?? '']) ?? NO_MARKS;
  // Decides whether the heading, the percentage and the bar speak of what is used or of what is
  // left. The row for the context window below gives the used part either way.
  const display = useAppStore((state) =>
    normalizeContextUsageDisplay(state.settings?.contextUsageDisplay),
  );
  const [isCompacting, setCompacting] = useState(false);
  const blockedReason = useBlockedReason();
  const summary = contextUsageSummary(messages, providerModels, providers, marks);
  // Without a summary there is nothing to list. The return stands below the hooks, which must run
  // on each render.
  if (!summary) return null;

  const { usage, turnUsage, contextWindow, responseDurationMs, tools } = summary;
  // Built from the prop and not from the summary, with the same function that the chip uses.
  const shown = contextUsageDisplay(context, display);
  const count = formatTokenCount;
  // Prefers the tokens of the response itself and falls back to the output of the whole turn when
  // they are not known.
  const speed = tokensPerSecond(
    summary.responseOutputTokens ?? turnUsage.outputTokens,
    responseDurationMs,
  );
  // An estimated token count gets a text of its own, so that the speed is not passed off as
  // measured.
  const speedKey = summary.responseOutputEstimated
    ? 'chat.usageThroughputEstimated'
    : 'chat.usageThroughput';
  // Without cached tokens this is 0 or undefined. The rows below wrap such values in `Boolean`,
  // because React would print a bare 0 as text.
  const cacheRate =
    usage.cacheReadTokens && percentOfTotal(usage.inputTokens, usage.cacheReadTokens);
  // The summary line counts these rows as tools and the ungrouped `tools` as calls, so a tool that
  // is used repeatedly can make the two numbers differ.
  const toolRows = toolUsageByName(tools);
  const mark = marks.at(-1);
  // The summary becomes a tooltip only if the last compaction really has one: a fallback or a
  // blank text gives none. The trimmed text serves just as the test, and the tooltip shows the
  // summary as it is stored.
  const hasSummary = mark?.summarized && !mark.fallback && mark.summary?.trim();

  const compact = async () => {
    setCompacting(true);
    await useAppStore.getState().compactContext();
    setCompacting(false);
  };
  return (
    <>
      <header>
        <h2>
          {t(display === 'used' ? 'chat.usageContextSpent' : 'chat.usageContextLeft', {
            count: count(shown.tokens),
          })}
        </h2>
        <span>{shown.percent}%</span>
      </header>
      <div className="context-bar" aria-hidden="true">
        <span style={{ width: `${shown.ratio * 100}%` }} />
      </div>
      <dl>
        <Figure label={t('chat.usageContextWindow')}>
          {t('chat.usageContextTokens', {
            used: count(context.usedTokens),
            window: count(contextWindow),
          })}
          {` · ${context.usedPercent}%`}
        </Figure>
        <Figure label={t('chat.usageTurnTotal')}>{count(usageTokenTotal(usage))}</Figure>
        <Figure label={t('chat.usageThroughputLabel')}>
          {speed === undefined
            ? t('chat.usageThroughputUnavailable')
            : t(speedKey, { count: count(speed) })}
        </Figure>
      </dl>
      <h3>{t('chat.usageProviderUsage')}</h3>
      <dl>
        <Figure label={t('chat.usageInput')}>{count(usage.inputTokens)}</Figure>
        <Figure label={t('chat.usageOutput')}>{count(usage.outputTokens)}</Figure>
        {Boolean(usage.cacheReadTokens) && (
          <Figure label={t('chat.usageCacheRead')}>{count(usage.cacheReadTokens ?? 0)}</Figure>
        )}
        {Boolean(cacheRate) && <Figure label={t('chat.usageCacheRate')}>{`${cacheRate}%`}</Figure>}
        {Boolean(usage.cacheWriteTokens) && (
          <Figure label={t('chat.usageCacheWrite')}>{count(usage.cacheWriteTokens ?? 0)}</Figure>
        )}
        {Boolean(usage.reasoningTokens) && (
          <Figure label={t('chat.usageReasoning')}>{count(usage.reasoningTokens ?? 0)}</Figure>
        )}
      </dl>
      <h3>{t('chat.usageTools')}</h3>
      <p>
        {toolRows.length > 0
          ? t('chat.usageToolsSummary', {
              count: toolRows.length,
              calls: tools.length,
              tokens: count(toolRows.reduce((sum, row) => sum + row.totalTokens, 0)),
            })
          : t('chat.usageNoTools')}
      </p>
      <footer>
        {mark && (
          <span title={hasSummary ? mark.summary : undefined}>
            {t('chat.usageCompaction', { times: mark.generation })}
            {` ~${count(mark.summaryTokens)}`}
          </span>
        )}
        <Button
          size="sm"
          busy={isCompacting}
          disabled={runActive || controlsBlocked}
          title={runActive ? t('chat.sendNowPending') : blockedReason}
          onClick={compact}
        >
          {t(isCompacting ? 'chat.compactingContext' : 'chat.compactContext')}
        </Button>
      </footer>
    </>
  );
}
