/*
 * Parses a source text into blocks and draws each one inside its own error boundary, so one
 * failing block leaves the others standing. Each render hands the previous parse state to the
 * parser, and the resulting blocks pass, revealed if nothing may be hidden, into a growing list. A
 * memoized scope gives the elements below the project's folder, a reader for the source and one
 * shared menu.
 */
import { Component, memo, useCallback, useMemo, useRef, useState } from 'react';
import { ContextMenu, GrowingList, joinClassNames, useContextMenu } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { MarkdownElement } from './elements.tsx';
import { LinkTooltip } from './link-tooltip.tsx';
import type { MarkdownProps } from './markdown.tsx';
import { PlainText } from './plain-text.tsx';
import { type MarkdownScope, MarkdownScopeContext } from './scope.ts';
import { type MarkdownBlockState, nextMarkdownBlocks } from './syntax/parse.ts';
import { revealBlocks } from './syntax/reveal.ts';
import type { MarkdownNode } from './syntax/tree.ts';

/** A text with more blocks than this has only the parts near the window laid out. */
const MAX_BLOCKS = 1000;

interface MarkdownBlockProps {
  node: MarkdownNode;
  readSource: MarkdownScope['readSource'];
}

/** A block of a text. One that can't be drawn shows as it was written. */
class MarkdownBlock extends Component<
  MarkdownBlockProps,
  { node?: MarkdownNode; hasFailed: boolean }
> {
  override state = { hasFailed: false };

  /**
   * A new node clears an earlier failure, so a block that failed half-written is tried again once
   * its text has grown. The same node keeps the failure, and the source stays on screen.
   */
  static getDerivedStateFromProps({ node }: MarkdownBlockProps, state: { node?: MarkdownNode }) {
    return node === state.node ? null : { node, hasFailed: false };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override shouldComponentUpdate(
    { node }: MarkdownBlockProps,
    { hasFailed }: { hasFailed: boolean },
  ) {
    // `readSource` isn't compared, as its identity never changes. Blocks whose node object is the
    // same are skipped.
    return node !== this.props.node || hasFailed !== this.state.hasFailed;
  }

  override render() {
    const { node, readSource } = this.props;
    if (!this.state.hasFailed) return <MarkdownElement node={node} />;
    return <PlainText text={readSource(node.start ?? 0, node.end ?? 0).trimEnd()} />;
  }
}

/** The text of a message, or of a file, as one reads it. Cheap while the text only grows. */
export const MarkdownText = memo(function MarkdownText(props: MarkdownProps) {
  const {
    source,
    isGrowing,
    hidesNothing = false,
    renderDiagrams = !hidesNothing,
    baseDir,
  } = props;
  const element = useRef<HTMLDivElement>(null);
  const text = useRef<MarkdownBlockState>(undefined);
  // The ref is written while rendering, so `readSource` below can keep one identity and still cut
  // from the latest source.
  text.current = nextMarkdownBlocks(source, text.current, isGrowing);
  const workspaceRoot = useAppStore((state) => state.workspace?.path);
  const { contextMenu, openContextMenu, closeContextMenu } = useContextMenu();
  // The first opener is kept for good: a new one on each render would change the scope and redraw
  // every element that reads it, past the check in `shouldComponentUpdate`.
  const [openMenu] = useState(() => openContextMenu);
  const [readSource] = useState(
    () => (start: number, end: number) => text.current?.source.slice(start, end) ?? '',
  );
  const drawBlock = useCallback(
    (node: MarkdownNode, index: number) => (
      <MarkdownBlock key={index} node={node} readSource={readSource} />
    ),
    [readSource],
  );
  const scope = useMemo<MarkdownScope>(
    () => ({
      workspaceRoot,
      baseDir,
      renderDiagrams,
      readSource,
      openMenu,
    }),
    [workspaceRoot, baseDir, renderDiagrams, readSource, openMenu],
  );
  const { current: parsed } = text;
  const blocks = useMemo(
    () => (hidesNothing ? revealBlocks(parsed) : parsed.blocks),
    [parsed, hidesNothing],
  );
  return (
    <MarkdownScopeContext value={scope}>
      <div
        className={joinClassNames('prose-chat', blocks.length > MAX_BLOCKS && 'is-long')}
        ref={element}
      >
        <GrowingList items={blocks} draw={drawBlock} groupClass="prose-part" />
      </div>
      <LinkTooltip text={element} />
      <ContextMenu state={contextMenu} onClose={closeContextMenu} />
    </MarkdownScopeContext>
  );
});
