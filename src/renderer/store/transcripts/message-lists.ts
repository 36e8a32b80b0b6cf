import {
  type AgentEvent,
  type SessionWindow,
  saysNothing,
  type TranscriptMessage,
} from '#shared/chat';

/**
 * Transcripts are never changed in place. Each function here answers the very list it was given
 * when nothing changes, and keeps the objects of the messages that it does not touch: views skip
 * their work by that.
 */
type Transcript = TranscriptMessage[];

/** Lists that are known to hold every id once, so that a long transcript is not looked through
 * again for each piece of a reply. */
const singular = new WeakSet<Transcript>();

function known(messages: Transcript): Transcript {
  singular.add(messages);
  return messages;
}

/** One message an id: in the place of the first, as the last one has it. */
export function dedupeMessages(messages: Transcript): Transcript {
  if (singular.has(messages)) return messages;
  const byId = new Map(messages.map((message) => [message.id, message]));
  return known(byId.size === messages.length ? messages : [...byId.values()]);
}

/**
 * The position of a message. Changes are nearly always near the end, so the search begins there.
 */
const positionOf = (messages: Transcript, id: string) =>
  messages.findLastIndex((message) => message.id === id);

export function upsertMessage(messages: Transcript, message: TranscriptMessage): Transcript {
  const list = dedupeMessages(messages);
  const position = positionOf(list, message.id);
  if (position < 0) return known([...list, message]);
  return list[position] === message ? list : known(list.with(position, message));
}

export function removeMessage(messages: Transcript, messageId: string): Transcript {
  const list = dedupeMessages(messages);
  const position = positionOf(list, messageId);
  return position < 0 ? list : known(list.toSpliced(position, 1));
}

/** Puts the stored prompt in the place of the one that was shown at once. */
export function replaceOptimisticMessage(
  messages: Transcript,
  optimisticMessageId: string,
  persisted: TranscriptMessage,
): Transcript {
  const position = messages.findIndex(
    ({ id, role }) => id === optimisticMessageId && role === 'user',
  );
  if (position < 0 || persisted.role !== 'user') return messages;
  return messages[position] === persisted
    ? messages
    : upsertMessage(messages.with(position, persisted), persisted);
}

/** A reply that ended before it said anything leaves no trace, unless it tells why. */
export function applyMessageEnd(
  messages: Transcript,
  event: Extract<AgentEvent, { type: 'message_end' }>,
): Transcript {
  const { message, replacesMessageId: replaced } = event;
  const isReplaced =
    replaced !== undefined &&
    replaced !== message.id &&
    messages.some(({ id, role }) => id === replaced && role === 'assistant');
  const list = isReplaced ? removeMessage(messages, replaced) : messages;
  const isWithdrawn =
    (message.status === 'error' || message.status === 'aborted') &&
    saysNothing(message) &&
    !message.error;
  return isWithdrawn ? removeMessage(list, message.id) : upsertMessage(list, message);
}

/** Whether the agent is still at it. */
export function isLiveMessage({ status, toolStatus }: TranscriptMessage): boolean {
  return status === 'streaming' || toolStatus === 'running';
}

/** The messages of `list` in groups: those before the first shared one, and those behind each. */
function groupBehindShared(list: Transcript, isShared: (id: string) => boolean) {
  const before: Transcript = [];
  const behind = new Map<string, Transcript>();
  let group = before;
  for (const message of list) {
    if (isShared(message.id)) {
      group = [];
      behind.set(message.id, group);
    } else {
      group.push(message);
    }
  }
  return { before, behind, last: group };
}

/**
 * Joins a page that was read with what events have told: stored messages count as stored, unless
 * the agent is still at them, and messages that are not stored yet keep their place among them.
 */
export function mergeTranscripts(loaded: Transcript, live: Transcript): Transcript {
  const page = dedupeMessages(loaded);
  const told = dedupeMessages(live);
  if (told.length === 0) return page;
  if (page.length === 0) return told;

  const pageIds = new Set(page.map(({ id }) => id));
  const toldById = new Map(told.map((message) => [message.id, message]));
  const { before, behind, last } = groupBehindShared(told, (id) => pageIds.has(id));
  if (behind.size === 0) return known([...page, ...told]);

  const pageBegins = page[0]?.createdAt;
  const isOlder = ({ createdAt }: TranscriptMessage) =>
    Boolean(pageBegins) && createdAt < (pageBegins ?? '');
  const merged = [...before, ...last.filter(isOlder)];
  for (const message of page) {
    const other = toldById.get(message.id);
    merged.push(other && isLiveMessage(other) ? other : message);
    const followers = behind.get(message.id) ?? [];
    if (followers !== last) merged.push(...followers);
  }
  merged.push(...last.filter((message) => !isOlder(message)));

  const isPage =
    merged.length === page.length && merged.every((message, index) => message === page[index]);
  return isPage ? page : known(merged);
}

/** Whether a page that was read holds all that events have told. */
export function containsAllMessages(loaded: Transcript, live: Transcript | undefined): boolean {
  if (!live?.length) return true;
  const ids = new Set(loaded.map(({ id }) => id));
  return live.every(({ id }) => ids.has(id));
}

/** The session has messages, and none was answered. */
export function isHistoryWithheld({
  messages,
  messageCount = 0,
}: Partial<Pick<SessionWindow, 'messages' | 'messageCount'>>): boolean {
  return !messages?.length && messageCount > 0;
}
