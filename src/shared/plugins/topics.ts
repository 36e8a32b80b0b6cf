/**
 * Topics of the bus between plugins, such as "chat.message". In a pattern "*" stands for one
 * segment, and "**" at its end for one or more.
 */
const BUS_TOPIC_MAX_LENGTH = 128;
const BUS_TOPIC_MAX_SEGMENTS = 8;
const SEGMENT = /^[a-zA-Z0-9][a-zA-Z0-9_-]*$/;

/** Nothing for a text that is too long or has too many segments. */
function segmentsOf(text: string): string[] | undefined {
  const segments = text.length > BUS_TOPIC_MAX_LENGTH ? [] : text.split('.');
  return segments.length > 0 && segments.length <= BUS_TOPIC_MAX_SEGMENTS ? segments : undefined;
}

export function isValidBusTopic(topic: string): boolean {
  return segmentsOf(topic)?.every((segment) => SEGMENT.test(segment)) ?? false;
}

export function isValidBusTopicPattern(pattern: string): boolean {
  const isValid = (segment: string, index: number, { length }: string[]) =>
    segment === '*' || (segment === '**' && index === length - 1) || SEGMENT.test(segment);
  return segmentsOf(pattern)?.every(isValid) ?? false;
}

export function matchesBusTopic(pattern: string, topic: string): boolean {
  if (!isValidBusTopicPattern(pattern) || !isValidBusTopic(topic)) return false;
  const wanted = pattern.split('.');
  const given = topic.split('.');
  const isOpen = wanted.at(-1) === '**';
  return (
    (isOpen ? given.length >= wanted.length : given.length === wanted.length) &&
    wanted.every((segment, index) => /^\*\*?$/.test(segment) || segment === given[index])
  );
}

export function busTopicAllowed(patterns: readonly string[] | undefined, topic: string): boolean {
  return patterns?.some((pattern) => matchesBusTopic(pattern, topic)) ?? false;
}
