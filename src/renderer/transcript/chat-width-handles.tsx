/*
 * Lets the reader drag either edge of the conversation's column. A drag sets a local width, which
 * a layout effect writes into CSS variables on the pane; letting go saves it to the settings. The
 * local width outranks the stored one until the save succeeds. A ResizeObserver on the parent
 * element limits the handles to the room there is.
 */
import './chat-width-handles.css';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ResizeHandle } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { CHAT_WIDTH_DEFAULT, CHAT_WIDTH_MIN, normalizeChatWidth } from '#shared/settings';

/** Free space at each side of the column, in pixels. */
const COLUMN_MARGIN = 20;
const SIDES = ['left', 'right'] as const;
const WIDTH_VARIABLES = [
  '--chat-content-max-width',
  '--chat-composer-max-width',
  '--chat-prose-max-width',
];

/** Sets the width for the whole pane: the title above the conversation follows it, too. */
function applyChatWidth(host: HTMLElement | null | undefined, width: number): void {
  // Without a surrounding main pane, the variables go onto the host itself; without a host,
  // nothing happens.
  const pane = host?.closest<HTMLElement>('.main-pane') ?? host;
  for (const name of WIDTH_VARIABLES) pane?.style.setProperty(name, `${width}px`);
}

async function saveChatWidth(chatContentMaxWidth: number): Promise<void> {
  const { settings, saveSettings } = useAppStore.getState();
  // Nothing is written while there are no settings yet or when the width is the stored one. Both
  // cases count as success for the caller.
  if (!settings || settings.chatContentMaxWidth === chatContentMaxWidth) return;
  await saveSettings({ chatContentMaxWidth });
}

/** The edges of the conversation's column, to be dragged. They belong into what they resize. */
export function ChatWidthHandles() {
  const { t } = useTranslator();
  const stored = useAppStore((state) => normalizeChatWidth(state.settings?.chatContentMaxWidth));
  // Undefined means that no drag is waiting to be saved, so the stored width applies.
  const [chosen, setChosen] = useState<number>();
  const [paneWidth, setPaneWidth] = useState(Number.POSITIVE_INFINITY);
  const handles = useRef<HTMLDivElement>(null);
  const width = chosen ?? stored ?? CHAT_WIDTH_DEFAULT;

  // A layout effect sets the width before the browser paints, so the column is not seen jumping
  // from one width to another.
  useLayoutEffect(() => applyChatWidth(handles.current?.parentElement, width), [width]);
  useLayoutEffect(() => {
    const host = handles.current?.parentElement;
    if (!host) return;
    // The parent is measured, not the handles, as its width is what limits the column.
    const sizes = new ResizeObserver(() => setPaneWidth(host.clientWidth));
    sizes.observe(host);
    return () => sizes.disconnect();
  }, []);

  // A parent 1000 pixels wide leaves 1000 - 2 * 20 = 960, before normalizing.
  const room = normalizeChatWidth(paneWidth - 2 * COLUMN_MARGIN) ?? CHAT_WIDTH_DEFAULT;
  const keep = (next: number) => {
    setChosen(next);
    // A width that cannot be saved holds until the window is closed.
    saveChatWidth(next).then(
      () => setChosen(undefined),
      () => {},
    );
  };
  // Only the handles are capped. With a width of 1200 and room for 960 they stand at 960, while
  // the CSS variables and the settings keep 1200, which applies again once the window grows.
  return (
    <div ref={handles} className="chat-width-handles">
      {SIDES.map((side) => (
        <ResizeHandle
          key={side}
          className="chat-width-handle"
          data-side={side}
          data-testid={`chat-width-handle-${side}`}
          edge={side}
          value={Math.min(width, room)}
          min={CHAT_WIDTH_MIN}
          max={room}
          growth={2}
          usual={CHAT_WIDTH_DEFAULT}
          label={t('nav.resizeChatWidth')}
          valueText={t('nav.chatWidth', { width })}
          rootAttribute="data-chat-resizing"
          onChange={setChosen}
          onCommit={keep}
        />
      ))}
    </div>
  );
}
