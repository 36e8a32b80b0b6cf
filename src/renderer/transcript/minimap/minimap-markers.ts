import { hasText, type TranscriptMessage } from '#shared/chat';

const PREVIEW_LENGTH = 280;

/** One message of the user, or one reply, in the outline of a conversation. */
export interface MinimapMarker {
  id: string;
  role: 'user' | 'assistant';
  preview: string;
}

const beginningOf = ({ content }: TranscriptMessage) =>
  content.trimStart().slice(0, PREVIEW_LENGTH).trimEnd();

/** `known` are the markers before the last reply went on: it begins as it did then. */
export function minimapMarkers(
  messages: readonly TranscriptMessage[],
  known: readonly MinimapMarker[] = [],
): MinimapMarker[] {
  const markers: MinimapMarker[] = [];
  const written = messages.at(-1)?.status === 'streaming' ? known.at(-1) : undefined;
  let reply: MinimapMarker | undefined;
  for (const message of messages) {
    const { id, role, content } = message;
    if (role === 'user') {
      markers.push({ id, role, preview: beginningOf(message) });
      reply = undefined;
    } else if (role === 'assistant' && hasText(content)) {
      if (!reply) {
        const isKnown = written?.id === id && written.preview.length >= PREVIEW_LENGTH;
        reply = isKnown ? written : { id, role, preview: '' };
        markers.push(reply);
      }
      if (reply.preview.length >= PREVIEW_LENGTH) continue;
      const text = beginningOf(message);
      const joined = reply.preview ? `${reply.preview}\n\n${text}` : text;
      reply.preview = joined.slice(0, PREVIEW_LENGTH);
    }
  }
  return markers;
}

/** An outline helps where there is more than one can see. */
export const showMinimap = (shown: {
  markerCount: number;
  overflows: boolean;
  hasEarlier: boolean;
}) => shown.hasEarlier || (shown.markerCount >= 2 && shown.overflows);

export interface MarkerPlace {
  id: string;
  /** The distance from the top of the scrolled content, in pixels. */
  offset: number;
}

/** The last message that begins above the reading line, or the first one. */
export function activeMarker(places: readonly MarkerPlace[], line: number): string | undefined {
  let low = 0;
  let high = places.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((places[middle]?.offset ?? 0) <= line) low = middle + 1;
    else high = middle;
  }
  return places[Math.max(0, low - 1)]?.id;
}

const MAGNIFY_REACH = 46;
const MAGNIFY_GAIN = 1.3;

/** How much larger a marker is drawn at a distance from the pointer. */
export function magnification(distance: number): number {
  if (distance >= MAGNIFY_REACH) return 1;
  return 1 + MAGNIFY_GAIN * Math.cos((distance / MAGNIFY_REACH) * (Math.PI / 2));
}
