/** The order of the texts' own characters, the same on every machine. */
const compareTexts = (left: string, right: string) => (left === right ? 0 : left < right ? -1 : 1);

interface Changed {
  id: string;
  updatedAt: string;
}

/** Sessions by their last change. */
export const newestFirst = (left: Changed, right: Changed) =>
  compareTexts(right.updatedAt, left.updatedAt) || compareTexts(left.id, right.id);
