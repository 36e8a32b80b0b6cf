/*
 * Draws a column of buttons beside the scrolled transcript, which show a preview near the pointer
 * and scroll to their message on a click. The messages become a list of markers that keeps its
 * identity while it says the same; the ids of that list pick the rows to measure, and the measured
 * offsets with the scroll position give the active marker. Scrolling and growth of the content
 * share one timer, so they reach the state a little late, while pointer moves are drawn by frame.
 * The scroller and its first child must be mounted when the effects run, because the listeners are
 * attached then.
 */
import './minimap.css';
import {
  type CSSProperties,
  memo,
  type PointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, prefersReducedMotion, TooltipButton } from '#renderer/kit';
import type { TranscriptMessage } from '#shared/chat';
import { overflows } from '../scrolling/follow-rules.ts';
import {
  activeMarker,
  type MarkerPlace,
  type MinimapMarker,
  magnification,
  minimapMarkers,
  showMinimap,
} from './minimap-markers.ts';

/** How near the pointer must be to a marker for its message to show. */
const HOVER_SNAP = 24;
/** Kept free below the message that shows, and above it. */
const POPOVER_ROOM = 132;
const POPOVER_LIFT = 36;
/** How far down one reads, as a share of the window. */
const READING_LINE = 0.3;
/** Left free above a message that was gone to. */
const JUMP_MARGIN = 24;
/** To measure a page that is being written costs a layout: the outline has time. */
const MEASURE_AFTER_MS = 150;

export interface TranscriptMinimapProps {
  scrollRef: RefObject<HTMLElement | null>;
  messages: readonly TranscriptMessage[];
  hasEarlier?: boolean;
  loadingEarlier?: boolean;
  /**
   * Without it the button for earlier messages is drawn disabled.
   */
  onRevealEarlier?(): void;
  /** Before the list is led to a message. */
  onJump(): void;
}

/** The places of the messages that have a marker. */
function placesIn(scroller: HTMLElement, ids: ReadonlySet<string>): MarkerPlace[] {
  // Where the content begins in the viewport, so that offsets do not depend on the scroll
  // position. With the scroller at 100 and scrolled by 500 this is -400, and a row seen at 250 has
  // the offset 650.
  const top = scroller.getBoundingClientRect().top - scroller.scrollTop;
  // The rows come in document order, and `activeMarker` needs that: its binary search expects
  // offsets that rise.
  return [...scroller.querySelectorAll<HTMLElement>('[data-minimap-id]')].flatMap((row) => {
    const { minimapId: id = '' } = row.dataset;
    return ids.has(id) ? [{ id, offset: row.getBoundingClientRect().top - top }] : [];
  });
}

/**
 * The lengths are compared first, so each index of `left` also exists in `right`.
 */
const sameMarkers = (left: readonly MinimapMarker[], right: readonly MinimapMarker[]) =>
  left.length === right.length &&
  left.every(({ id, preview }, at) => id === right[at]?.id && preview === right[at].preview);

/** The markers of the messages: the same list for as long as they say the same. */
function useMarkers(messages: readonly TranscriptMessage[]): MinimapMarker[] {
  const [markers, setMarkers] = useState(() => minimapMarkers(messages));
  // The former markers go in as `known`, so a streaming reply whose preview is already full is not
  // cut again from its growing text.
  const next = useMemo(() => minimapMarkers(messages, markers), [messages, markers]);
  // The state is set while rendering, which makes React render again at once. The comparison ends
  // this: the next pass yields equal markers and returns the stored list.
  if (markers === next || sameMarkers(markers, next)) return markers;
  setMarkers(next);
  return next;
}

/** Whether there is anything to scroll, and which message is being read. */
function useReadingPlace(scrollRef: RefObject<HTMLElement | null>, ids: ReadonlySet<string>) {
  // A ref, since new offsets alone change nothing on screen; a render follows only if `look` finds
  // another result.
  const places = useRef<MarkerPlace[]>([]);
  const [reading, setReading] = useState<{ overflows: boolean; active?: string | undefined }>({
    overflows: false,
  });
  // As an effect event it reads the latest `reading` without being a dependency, so the listeners
  // below need not be attached again.
  const look = useEffectEvent(() => {
    const scroller = scrollRef.current;
    if (!scroller) return;
    // Scrolled to 1000 in a window 800 high, the line lies at 1240.
    const line = scroller.scrollTop + READING_LINE * scroller.clientHeight;
    const next = { overflows: overflows(scroller), active: activeMarker(places.current, line) };
    const isSame = next.overflows === reading.overflows && next.active === reading.active;
    if (!isSame) setReading(next);
  });
  const measure = useEffectEvent(() => {
    // The places must be fresh before `look` searches them.
    if (scrollRef.current) places.current = placesIn(scrollRef.current, ids);
    look();
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: other markers stand elsewhere
  useEffect(() => measure(), [ids]);
  useEffect(() => {
    const scroller = scrollRef.current;
    const content = scroller?.firstElementChild;
    if (!scroller || !content) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let hasGrown = false;
    const later = () => {
      // The first event starts the timer and later ones join it. Restarting it each time would put
      // off the update for as long as a reply keeps growing.
      timer ??= setTimeout(() => {
        timer = undefined;
        // Scrolling leaves the offsets as they are, so it needs no new measurement.
        if (hasGrown) measure();
        else look();
        hasGrown = false;
      }, MEASURE_AFTER_MS);
    };
    const sizes = new ResizeObserver(() => {
      hasGrown = true;
      later();
    });
    // An observer also reports once when it begins to observe, which leads to a measurement soon
    // after mounting.
    sizes.observe(content);
    scroller.addEventListener('scroll', later, { passive: true });
    return () => {
      clearTimeout(timer);
      sizes.disconnect();
      scroller.removeEventListener('scroll', later);
    };
  }, [scrollRef]);
  return reading;
}

interface Preview {
  marker: MinimapMarker;
  top: number;
}

/** The outline beside a long conversation: a marker for each message, to look at and to go to. */
export const TranscriptMinimap = memo(function TranscriptMinimap(props: TranscriptMinimapProps) {
  const { scrollRef, messages, hasEarlier = false, loadingEarlier = false } = props;
  const { onRevealEarlier, onJump } = props;
  const { t } = useTranslator();
  const markers = useMarkers(messages);
  // Memoized because a new set makes `useReadingPlace` measure again.
  const ids = useMemo(() => new Set(markers.map(({ id }) => id)), [markers]);
  const { overflows: isLong, active } = useReadingPlace(scrollRef, ids);
  const rail = useRef<HTMLElement>(null);
  const frame = useRef(0);
  const [preview, setPreview] = useState<Preview>();
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  const buttons = () => [...(rail.current?.querySelectorAll<HTMLElement>('button') ?? [])];
  const centreOf = (button: HTMLElement) => button.offsetTop + button.offsetHeight / 2;
  // Gives nothing for a button without a marker, or for a marker whose message has no text.
  const previewOf = (button: HTMLElement | undefined, top: number): Preview | undefined => {
    const marker = markers.find(({ id }) => id === button?.dataset.marker);
    return marker?.preview ? { marker, top } : undefined;
  };

  const magnify = (y: number) => {
    const height = rail.current?.offsetHeight ?? 0;
    let nearest: HTMLElement | undefined;
    // Starting at the snap distance leaves `nearest` unset when no marker is near enough. Of two
    // at the same distance the later one wins.
    let least = HOVER_SNAP;
    for (const button of buttons()) {
      const distance = Math.abs(centreOf(button) - y);
      button.style.setProperty('--magnify', magnification(distance).toFixed(3));
      if (distance > least) continue;
      least = distance;
      nearest = button;
    }
    // Keeps the popover within the rail. In a rail 400 high the lowest top is 268: a marker
    // centred at 390 wants 354 and gets 268, one at 20 wants -16 and gets 0.
    const lowest = Math.max(height - POPOVER_ROOM, 0);
    const wanted = nearest ? centreOf(nearest) - POPOVER_LIFT : 0;
    setPreview(previewOf(nearest, Math.max(0, Math.min(wanted, lowest))));
  };
  const handleMove = ({ clientY, currentTarget }: PointerEvent<HTMLElement>) => {
    // Worked out before the frame, as `currentTarget` is only set while the event is handled.
    const y = clientY - currentTarget.getBoundingClientRect().top;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => magnify(y));
  };
  const leave = () => {
    // A frame still waiting would magnify the markers again after they were reset.
    cancelAnimationFrame(frame.current);
    for (const button of buttons()) button.style.removeProperty('--magnify');
    setPreview(undefined);
  };
  const jumpTo = (id: string) => {
    const scroller = scrollRef.current;
    // Measured anew, since the stored places may lag behind a page that is still growing.
    const place = scroller && placesIn(scroller, ids).find((one) => one.id === id);
    onJump();
    scroller?.scrollTo({
      top: Math.max(0, (place?.offset ?? 0) - JUMP_MARGIN),
      behavior: prefersReducedMotion() ? 'auto' : 'smooth',
    });
  };

  // This return stands after all hooks, whose order must be the same in every render.
  if (!showMinimap({ markerCount: markers.length, overflows: isLong, hasEarlier })) return null;
  const count = markers.length + (hasEarlier ? 1 : 0);
  const earlier = t(loadingEarlier ? 'chat.loadingEarlierMessages' : 'chat.showEarlierMessages');
  return (
    <nav
      ref={rail}
      className="minimap-rail"
      aria-label={t('chat.minimap')}
      style={{ '--minimap-marker-count': count } as CSSProperties}
      onPointerMove={handleMove}
      onPointerLeave={leave}
    >
      {hasEarlier && (
        <TooltipButton
          className={joinClassNames('minimap-marker history', loadingEarlier && 'loading')}
          tooltip={earlier}
          aria-busy={loadingEarlier || undefined}
          disabled={loadingEarlier || !onRevealEarlier}
          onClick={onRevealEarlier}
        />
      )}
      {markers.map(({ id, role }) => (
        <button
          key={id}
          type="button"
          data-marker={id}
          className={joinClassNames('minimap-marker', role, id === active && 'active')}
          aria-label={t(role === 'user' ? 'chat.userMessage' : 'chat.assistantMessage')}
          aria-current={id === active || undefined}
          onClick={() => jumpTo(id)}
          onFocus={({ currentTarget }) =>
            setPreview(
              previewOf(currentTarget, Math.max(0, currentTarget.offsetTop - POPOVER_LIFT)),
            )
          }
          onBlur={() => setPreview(undefined)}
        />
      ))}
      {preview && (
        <div role="tooltip" className="minimap-popover" style={{ top: preview.top }}>
          <strong>
            {t(preview.marker.role === 'user' ? 'chat.speakerYou' : 'chat.speakerAssistant')}
          </strong>
          <p>{preview.marker.preview}</p>
        </div>
      )}
    </nav>
  );
});
