import { memo } from 'react';

/**
 * The number of characters that are laid out together. The browser takes seconds for a line of
 * megabytes.
 */
const CHUNK_CHARACTERS = 4000;

function chunksOf(text: string): string[] {
  const chunks: string[] = [];
  for (let start = 0; start < text.length; ) {
    const chunk = text.slice(start, start + CHUNK_CHARACTERS);
    const isLast = start + chunk.length === text.length;
    // Looked for in the chunk alone: a line of megabytes has none, far and wide.
    const end = isLast ? 0 : chunk.lastIndexOf('\n') + 1 || chunk.lastIndexOf(' ') + 1;
    chunks.push(end > 0 ? chunk.slice(0, end) : chunk);
    start += end || chunk.length;
  }
  return chunks;
}

const Chunk = memo(function Chunk({ text }: { text: string }) {
  return <span className="plain-text-chunk">{text}</span>;
});

/** A text as it was written, however long. What is out of sight is not laid out. */
export function PlainText({ text }: { text: string }) {
  return (
    <span className="plain-text">
      {chunksOf(text).map((chunk, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end
        <Chunk key={index} text={chunk} />
      ))}
    </span>
  );
}
