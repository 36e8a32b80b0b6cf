/** How much of a name is taken. */
export function NameLength({ length, limit }: { length: number; limit: number }) {
  return (
    <span aria-live="polite">
      {length}/{limit}
    </span>
  );
}
