import { createElement, memo, type ReactNode, useContext, useMemo, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { CodeBlock } from '#renderer/kit';
import { MermaidBlock } from './diagram.tsx';
import { FootnoteMark, LinkedText, MarkdownCode, MarkdownLink } from './links.tsx';
import { MarkdownMath } from './math.tsx';
import { MarkdownImage } from './picture.tsx';
import { PlainText } from './plain-text.tsx';
import { MarkdownScopeContext } from './scope.ts';
import { ROWS_AT_ONCE } from './syntax/long-tables.ts';
import { countLaterRows, readLaterRows } from './syntax/parse.ts';
import type { MarkdownChild, MarkdownNode } from './syntax/tree.ts';
import { MarkdownTable } from './table.tsx';
import { LocalVideo, MarkdownAudio } from './video.tsx';

/**
 * Lists and tables may have thousands of rows. Some are drawn at once, the others when asked for.
 */
const LONG_ELEMENTS = new Set(['ul', 'ol', 'tbody']);

/** Elements that stand, or have their marks, on the side that their text begins at. */
const SIDED_ELEMENTS = new Set(['ul', 'ol', 'blockquote', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);

/** Signs of a reference: a text without one of them mentions no file and no address. */
const MAY_REFER = /[./@]\S/;

const textOf = (child: MarkdownChild): string =>
  typeof child === 'string' ? child : child.children.map(textOf).join('');

/** The element's place in the source, for finding it from there. */
const sourceRangeProps = ({ start, end }: MarkdownNode) =>
  start === undefined ? {} : { 'data-source-start': start, 'data-source-end': end };

const propertiesOf = (node: MarkdownNode): Record<string, unknown> => ({
  ...node.attributes,
  ...sourceRangeProps(node),
  ...(SIDED_ELEMENTS.has(node.tag) && { dir: 'auto' }),
});

/** Marks that stand right behind a word, and never begin a line. */
const MARKS_BEHIND = /^[,.;:!?)\]…”’»]+/;

const marksAtStart = (child: MarkdownChild | undefined) =>
  typeof child === 'string' ? (MARKS_BEHIND.exec(child)?.[0] ?? '') : '';
const isCode = (child: MarkdownChild | undefined) =>
  typeof child === 'object' && child.tag === 'code';

function drawChildren(children: readonly MarkdownChild[], isInLink: boolean): ReactNode[] {
  return children.map((child, index) => {
    if (typeof child === 'string') {
      // Code takes the marks behind it along.
      const isCut = !isInLink && isCode(children[index - 1]);
      const text = isCut ? child.slice(marksAtStart(child).length) : child;
      // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end
      return !isInLink && MAY_REFER.test(text) ? <LinkedText key={index} text={text} /> : text;
    }
    if (!isInLink && isCode(child)) {
      const marks = marksAtStart(children[index + 1]);
      // biome-ignore lint/suspicious/noArrayIndexKey: as above
      return <MarkdownCode key={index} text={textOf(child)} marks={marks} />;
    }
    // biome-ignore lint/suspicious/noArrayIndexKey: as above
    if (child.start !== undefined) return <MarkdownElement key={index} node={child} />;
    return drawElement(child, isInLink, index);
  });
}

/** An element that has its place in the source. It is drawn again only when it has changed. */
export const MarkdownElement = memo(function MarkdownElement({ node }: { node: MarkdownNode }) {
  return drawElement(node, false);
});

function drawElement(node: MarkdownNode, isInLink: boolean, key?: number): ReactNode {
  const { tag, attributes, children } = node;
  const text = (name: string) => String(attributes[name] ?? '');
  switch (tag) {
    case 'fence':
      return <MarkdownPre key={key} node={node} />;
    case 'math':
      return <MarkdownMath key={key} tex={textOf(node)} isBlock={attributes.isBlock === true} />;
    case 'plain':
      return <PlainText key={key} text={textOf(node)} />;
    case 'task':
      return (
        <input
          key={key}
          type="checkbox"
          className="ui-check"
          checked={attributes.isDone === true}
          disabled
        />
      );
    case 'footnote':
      return <FootnoteMark key={key} number={text('number')} />;
    case 'code':
      return <code key={key}>{textOf(node)}</code>;
    case 'a':
      return (
        <MarkdownLink key={key} href={text('href')} text={textOf(node)}>
          {drawChildren(children, true)}
        </MarkdownLink>
      );
    case 'img':
      return (
        <MarkdownImage
          key={key}
          src={text('src')}
          alt={text('alt')}
          width={Number(attributes.width) || undefined}
          height={Number(attributes.height) || undefined}
          isInLink={isInLink}
        />
      );
    case 'video':
      return <LocalVideo key={key} source={sourceOf(node)} />;
    case 'audio':
      return <MarkdownAudio key={key} source={sourceOf(node)} />;
    case 'source':
      return null;
    case 'table':
      return (
        <MarkdownTable key={key} node={node}>
          {drawChildren(children, isInLink)}
          {countLaterRows(node) > 0 && <LaterRows table={node} />}
        </MarkdownTable>
      );
  }
  if (LONG_ELEMENTS.has(tag) && children.length > ROWS_AT_ONCE) {
    return <LongElement key={key} node={node} />;
  }
  const properties = { key, ...propertiesOf(node) };
  const content = children.length > 0 ? drawChildren(children, isInLink) : undefined;
  return createElement(tag === 'html' ? 'div' : tag, properties, content);
}

/** The address that a player plays: its own source, or the first of those that it offers. */
function sourceOf({ attributes, children }: MarkdownNode): string {
  const own = attributes.src;
  const offered = children.find((child) => typeof child === 'object' && child.tag === 'source');
  return String(own ?? (typeof offered === 'object' ? offered.attributes.src : undefined) ?? '');
}

function MarkdownPre({ node }: { node: MarkdownNode }) {
  const { renderDiagrams } = useContext(MarkdownScopeContext);
  const { language, code, isClosed } = node.attributes;
  const place = sourceRangeProps(node);
  const isDiagram = renderDiagrams && isClosed && String(language).toLowerCase() === 'mermaid';
  return isDiagram ? (
    <MermaidBlock code={String(code)} {...place} />
  ) : (
    <CodeBlock code={String(code)} lang={String(language)} {...place} />
  );
}

function MoreButton({ count, onShow }: { count: number; onShow(): void }) {
  const { t } = useTranslator();
  return (
    <button type="button" className="markdown-more" onClick={onShow}>
      {t('chat.showMoreRows', { count })}
    </button>
  );
}

const MoreRows = (props: { count: number; onShow(): void }) => (
  <tr>
    <td colSpan={100}>
      <MoreButton {...props} />
    </td>
  </tr>
);

/** The rows of a long table that are read when somebody asks for them. */
function LaterRows({ table }: { table: MarkdownNode }) {
  const [shown, setShown] = useState(0);
  const rows = useMemo(() => readLaterRows(table, shown), [table, shown]);
  const count = countLaterRows(table) - rows.length;
  return (
    <tbody>
      {drawChildren(rows, false)}
      {count > 0 && <MoreRows count={count} onShow={() => setShown(shown + ROWS_AT_ONCE)} />}
    </tbody>
  );
}

function LongElement({ node }: { node: MarkdownNode }) {
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  const { tag, children } = node;
  const count = children.length - shown;
  const more = { count, onShow: () => setShown(shown + ROWS_AT_ONCE) };
  return createElement(
    tag,
    propertiesOf(node),
    drawChildren(children.slice(0, shown), false),
    count > 0 &&
      (tag === 'tbody' ? (
        <MoreRows {...more} />
      ) : (
        <li>
          <MoreButton {...more} />
        </li>
      )),
  );
}
