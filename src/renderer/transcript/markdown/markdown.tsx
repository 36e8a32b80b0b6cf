import './markdown.css';
import './diagram.css';
import './media.css';
import { useSyncExternalStore } from 'react';
import { PlainText } from './plain-text.tsx';

export interface MarkdownProps {
  source: string;
  /** More of it is to come. */
  isGrowing?: boolean;
  /** Draws diagrams, instead of showing their source. They are drawn unless this is false. */
  renderDiagrams?: boolean;
  /** For a text that somebody decides by: none of its words is hidden. */
  hidesNothing?: boolean;
  /** The folder that "./" and "../" start from, within the project. */
  baseDir?: string;
}

/*
 * The parser is fetched beside the first paint, and is there before a conversation is. Later texts
 * are drawn at once, so a conversation has its height from the beginning.
 */
let text: typeof import('./markdown-text.tsx') | undefined;
const loading = import('./markdown-text.tsx').then((loaded) => {
  text = loaded;
});

function subscribe(listener: () => void) {
  let isOver = false;
  void loading.then(() => isOver || listener());
  return () => {
    isOver = true;
  };
}

/** The text of a message, or of a file, as one reads it. Cheap while the text only grows. */
export function Markdown(props: MarkdownProps) {
  const loaded = useSyncExternalStore(subscribe, () => text);
  return loaded ? <loaded.MarkdownText {...props} /> : <PlainText text={props.source} />;
}
