/** Short names of elements, by which the agent works a page. */
export interface Marks {
  /** The same for the same element, as long as its page is there. */
  of(element: number): string;
  elementOf(mark: string): number | undefined;
  /** Another page is there now. */
  forget(): void;
}

/** `next` counts for all pages of a session: a mark that is known from one of them never fits another. */
export function createMarks(next: () => number): Marks {
  let marks = new Map<number, string>();
  let elements = new Map<string, number>();
  return {
    of(element) {
      const known = marks.get(element);
      if (known) return known;
      const mark = `e${next()}`;
      marks.set(element, mark);
      elements.set(mark, element);
      return mark;
    },
    elementOf: (mark) => elements.get(mark),
    forget() {
      marks = new Map();
      elements = new Map();
    },
  };
}
