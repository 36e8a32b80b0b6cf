import { maskSecrets } from '#main/log';
import { cutText } from '#shared/values';

/** Some texts are as long as a book. */
const MAX_NAME = 200;

/** Short names of elements, by which the agent works a page. */
export interface Marks {
  /** The same for the same element, as long as its page is there. */
  of(element: number, name: string): string;
  elementOf(mark: string): number | undefined;
  /** The name that the page gave an element when the agent last looked. Some pages show secrets there. */
  nameOf(mark: string): string;
  /** Another page is there now. */
  forget(): void;
}

/** `next` counts for all pages of a session: a mark that is known from one of them never fits another. */
export function createMarks(next: () => number): Marks {
  let marks = new Map<number, string>();
  let elements = new Map<string, { element: number; name: string }>();
  return {
    of(element, name) {
      const mark = marks.get(element) ?? `e${next()}`;
      marks.set(element, mark);
      elements.set(mark, { element, name: cutText(name, MAX_NAME) });
      return mark;
    },
    elementOf: (mark) => elements.get(mark)?.element,
    nameOf: (mark) => maskSecrets(elements.get(mark)?.name ?? ''),
    forget() {
      marks = new Map();
      elements = new Map();
    },
  };
}
