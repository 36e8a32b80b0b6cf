import './markdown.css';
import { lexer, type Token, type Tokens } from 'marked';
import { memo, type ReactNode, useMemo } from 'react';
import { CodeBlock } from '#renderer/kit';

/*
 * Text of the agent as elements. What is no Markdown that is known here, such as HTML, shows as the
 * text it is.
 */

const SAFE_LINK = /^(?:https?:|mailto:)/i;

function Link({ href, title, tokens }: Tokens.Link) {
  if (!SAFE_LINK.test(href)) return <Inline tokens={tokens} />;
  return (
    <a href={href} title={title ?? undefined} target="_blank" rel="noreferrer">
      <Inline tokens={tokens} />
    </a>
  );
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };

/** In Markdown too, some characters can be named. */
const plain = (text: string) =>
  text.replace(/&(amp|lt|gt|quot|#39);/g, (entity, name: string) => ENTITIES[name] ?? entity);

function inline(token: Token, key: number): ReactNode {
  switch (token.type) {
    case 'strong':
      return (
        <strong key={key}>
          <Inline tokens={token.tokens} />
        </strong>
      );
    case 'em':
      return (
        <em key={key}>
          <Inline tokens={token.tokens} />
        </em>
      );
    case 'del':
      return (
        <del key={key}>
          <Inline tokens={token.tokens} />
        </del>
      );
    case 'codespan':
      return <code key={key}>{token.text}</code>;
    case 'br':
      return <br key={key} />;
    case 'link':
      return <Link key={key} {...(token as Tokens.Link)} />;
    case 'checkbox':
      return <input key={key} type="checkbox" checked={token.checked} disabled />;
    case 'image':
      return <span key={key}>{token.text || token.href}</span>;
    case 'text':
    case 'escape':
      return 'tokens' in token && token.tokens ? (
        <Inline key={key} tokens={token.tokens} />
      ) : (
        plain(token.text)
      );
    default:
      return token.raw;
  }
}

function Inline({ tokens = [] }: { tokens?: Token[] | undefined }) {
  return tokens.map(inline);
}

function List({ ordered, start, items }: Tokens.List) {
  const rows = items.map((item, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a list only grows at its end
    <li key={index}>
      <Blocks tokens={item.tokens} />
    </li>
  ));
  return ordered ? <ol start={Number(start) || 1}>{rows}</ol> : <ul>{rows}</ul>;
}

function Table({ header, rows, align }: Tokens.Table) {
  const cells = (row: Tokens.TableCell[], Cell: 'th' | 'td') =>
    row.map((cell, column) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: columns stay in their places
      <Cell key={column} style={{ textAlign: align[column] ?? undefined }}>
        <Inline tokens={cell.tokens} />
      </Cell>
    ));
  return (
    <div className="table-scroll">
      <table>
        <thead>
          <tr>{cells(header, 'th')}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a table only grows at its end
            <tr key={index}>{cells(row, 'td')}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function block(token: Token): ReactNode {
  switch (token.type) {
    case 'heading': {
      const Heading = `h${Math.min(4, token.depth + 1)}` as 'h2' | 'h3' | 'h4';
      return (
        <Heading>
          <Inline tokens={token.tokens} />
        </Heading>
      );
    }
    case 'paragraph':
      return (
        <p>
          <Inline tokens={token.tokens} />
        </p>
      );
    case 'text':
    case 'checkbox':
      return <Inline tokens={[token]} />;
    case 'code':
      return <CodeBlock code={token.text} lang={token.lang?.split(/\s/)[0] ?? ''} />;
    case 'list':
      return <List {...(token as Tokens.List)} />;
    case 'table':
      return <Table {...(token as Tokens.Table)} />;
    case 'blockquote':
      return (
        <blockquote>
          <Blocks tokens={token.tokens} />
        </blockquote>
      );
    case 'hr':
      return <hr />;
    case 'space':
    case 'def':
      return null;
    default:
      return <p>{token.raw.trim()}</p>;
  }
}

/** While a reply streams, only its last block changes. */
const Block = memo(
  ({ token }: { token: Token }) => block(token),
  (previous, next) =>
    previous.token.raw === next.token.raw && previous.token.type === next.token.type,
);

function Blocks({ tokens = [] }: { tokens?: Token[] | undefined }) {
  return tokens.map((token, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a text only grows at its end
    <Block key={index} token={token} />
  ));
}

export interface MarkdownProps {
  source: string;
  /** Draws diagrams, instead of showing their source. They are drawn unless this is false. */
  renderDiagrams?: boolean;
  /** The folder that "./" and "../" start from, within the project. */
  baseDir?: string;
}

/** The text of a message, or of a file, as one reads it. Cheap while the text only grows. */
export const Markdown = memo(function Markdown({ source }: MarkdownProps) {
  const tokens = useMemo(() => lexer(source), [source]);
  return <Blocks tokens={tokens} />;
});
