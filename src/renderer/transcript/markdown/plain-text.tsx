import { memo } from 'react';

/** So many characters are laid out at once. The browser takes seconds for a line of megabytes. */
const CHUNK_CHARACTERS = 4000;

function chunksOf(text: string): string[] {
  const chunks: string[] = [];
  for (let start = 0; start < text.length; ) {
    const most = start + CHUNK_CHARACTERS;
    const lineEnd = text.lastIndexOf('\n', most);
    const wordEnd = lineEnd > start ? lineEnd : text.lastIndexOf(' ', most);
    const end = most < text.length && wordEnd > start ? wordEnd + 1 : most;
    chunks.push(text.slice(start, end));
    start = end;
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
