/*
 * Shows a chip with a ring and a percentage for how full the context is, and opens the details in
 * a popup. The figures start from the last measured reply, are adjusted by `usageSince` for the
 * last compaction, and are set against the window of the model that gave the reply. The user's
 * setting turns the result into a used or a remaining share. The popup's content is a chunk of its
 * own that is loaded on demand.
 */
import './context-inspector.css';
import { lazy, Suspense, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ListboxPopup } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { formatTokenCount } from '#shared/models';
import {
  type ContextUsage,
  contextUsage,
  contextUsageDisplay,
  normalizeContextUsageDisplay,
  resolveContextWindow,
  usageSince,
} from './context-usage.ts';
import { ToolbarChip } from './toolbar-chip.tsx';

/**
 * Used by `lazy` and also when the pointer enters the chip. A module is loaded once, so hovering
 * fetches it ahead and the press finds it ready or on its way.
 */
const loadDetails = () => import('./context-details.tsx');
const ContextDetails = lazy(loadDetails);

/** How urgent it is to make room, whichever side of it is shown. */
function levelOf({ remainingPercent }: ContextUsage): 'critical' | 'warning' | 'comfortable' {
  // Judged by what remains, so the colour level does not depend on the display setting: 10 percent
  // left is critical, 11 to 25 is a warning, and 26 is comfortable.
  if (remainingPercent <= 10) return 'critical';
  return remainingPercent <= 25 ? 'warning' : 'comfortable';
}

/**
 * Messages that belong to a tool call are passed over, even if they carry usage of their own.
 */
const isMeasured = ({ usage, parentToolCallId }: TranscriptMessage) =>
  usage !== undefined && !parentToolCallId;

const RADIUS = 9;
/**
 * The dash is as long as the whole circle, about 56.5, and the offset hides the rest of it. A
 * ratio of 0.25 gives an offset of about 42.4 and leaves a quarter drawn.
 */
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;

function Ring({ ratio }: { ratio: number }) {
  return (
    <svg className="context-ring" viewBox="0 0 24 24" aria-hidden="true">
      <circle cx="12" cy="12" r={RADIUS} />
      <circle
        cx="12"
        cy="12"
        r={RADIUS}
        strokeDasharray={CIRCUMFERENCE}
        strokeDashoffset={CIRCUMFERENCE * (1 - ratio)}
      />
    </svg>
  );
}

/**
 * How full the model's context is since its last reply or compaction, and behind a press what fills
 * it.
 */
export function ContextUsageInspector() {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  // The reply stays the same while the next one streams in.
  const measured = useAppStore(({ messages }) => messages.findLast(isMeasured));
  const compaction = useAppStore(({ sessionCompactions, activeSessionId }) =>
    sessionCompactions[activeSessionId ?? '']?.at(-1),
  );
  const providerModels = useAppStore((state) => state.providerModels);
  const providers = useAppStore((state) => state.providers);
  const display = useAppStore((state) =>
    normalizeContextUsageDisplay(state.settings?.contextUsageDisplay),
  );
  // Until a reply with usage has come, the chip is not shown at all.
  if (!measured?.usage) return null;
  const { providerId, modelId } = measured;
  const context = contextUsage(
    usageSince(measured, compaction),
    resolveContextWindow(providerId, modelId, providerModels, providers),
  );
  const { percent, tokens, ratio } = contextUsageDisplay(context, display);
  const label = t('chat.usageContextAria', {
    percent,
    count: formatTokenCount(tokens),
    state: t(display === 'used' ? 'chat.usageContextAriaUsed' : 'chat.usageContextAriaRemaining'),
  });
  return (
    <ListboxPopup
      role="dialog"
      side="top"
      within=".main-pane"
      label={t('chat.usageContextLabel')}
      className="context-inspector"
      menuClassName="context-inspector-popover"
      open={isOpen}
      onClose={() => setOpen(false)}
      trigger={(ref) => (
        <ToolbarChip
          ref={ref}
          className="context-inspector-trigger"
          icon={<Ring ratio={ratio} />}
          isFoldable
          onPointerEnter={loadDetails}
          data-level={levelOf(context)}
          tooltip={label}
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {percent}%
        </ToolbarChip>
      )}
    >
      <Suspense>
        <ContextDetails usage={context} />
      </Suspense>
    </ListboxPopup>
  );
}
