/*
 * Draws the arguments and the result of a call as a list of blocks. `ToolBlocks` decides once for
 * the whole list whether names are visible, then gives every block a head with its label and,
 * unless `plain`, a copy button. A note is drawn in full, while the other kinds pass through a
 * fold that can show just their beginning, and a switch on `kind` picks the element. The flags
 * come from the caller and are handed down as they are.
 */
import './tool-body.css';
import { memo, type ReactNode, useMemo } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  AlertIcon,
  CodeSheet,
  CopyIconButton,
  DiffSheet,
  HighlightedCode,
  InfoIcon,
  joinClassNames,
} from '#renderer/kit';
import { FileLink } from './file-link.tsx';
import { Fold } from './fold.tsx';
import { beginningOf, type SheetBlock } from './folded-blocks.ts';
import {
  blockCopyText,
  type CodeToolBlock,
  type FieldsToolBlock,
  type FilesToolBlock,
  type MatchesToolBlock,
  type NoteToolBlock,
  type ToolResultBlock,
} from './tool-blocks.ts';
import { TOOL_BLOCK_LABEL_KEYS } from './tool-labels.ts';

interface BlockCopyButtonProps {
  text: string;
  /** Names the copied content, for screen readers. */
  label: string;
}

/**
 * The tooltip is the bare word for copying, while the spoken label adds the name of the block, so
 * that several buttons in one body can be told apart.
 */
export function BlockCopyButton({ text, label }: BlockCopyButtonProps) {
  const { t } = useTranslator();
  const tooltip = t('chat.copy');
  return (
    <CopyIconButton
      className="tool-row-copy"
      tooltip={tooltip}
      label={`${tooltip} ${label}`}
      text={text}
    />
  );
}

/** The browser takes long to break the lines of more than this. */
const MAX_WRAPPED_CHARS = 100_000;

/**
 * File text goes to a `CodeSheet` whatever its length, other text only above 100,000 characters,
 * and the rest into a `pre`. With `wraps` even the longest text lands in the `pre`.
 */
function CodeText({ block, wraps }: { block: CodeToolBlock; wraps: boolean }) {
  const { text, lang, highlight, firstLine } = block;
  const language = highlight ? lang : '';
  const isFile = block.role === 'content' || block.role === 'written';
  if (!wraps && (isFile || text.length > MAX_WRAPPED_CHARS)) {
    // Only file text brings a `firstLine`, which is 1 when the block has none. For other long text
    // the prop is left out altogether.
    return (
      <CodeSheet code={text} language={language} {...(isFile && { firstLine: firstLine ?? 1 })} />
    );
  }
  return (
    <pre className={joinClassNames('tool-row-content', block.tone === 'error' && 'is-error')}>
      {language ? <HighlightedCode code={text} lang={language} /> : text}
    </pre>
  );
}

function MoreHiddenNote({ count }: { count: number }) {
  const { t } = useTranslator();
  // A count of 0 yields `false`, which React renders as nothing, so the lists can pass `hidden` on
  // without a check.
  return count > 0 && <p className="tool-more">{t('chat.toolBlockMore', { count })}</p>;
}

function ToolFileList({ paths, hidden }: FilesToolBlock) {
  return (
    <div className="tool-list">
      <ul>
        {paths.map((path, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a result does not change
          <li key={index}>
            <FileLink path={path} />
          </li>
        ))}
      </ul>
      <MoreHiddenNote count={hidden} />
    </div>
  );
}

/** More of a line is out of sight anyway. */
const MAX_MATCH_CHARS = 500;

/**
 * Each line is cut to 500 characters before its indentation is dropped, so a long line indented by
 * 40 spaces shows at most 460.
 */
function ToolMatchList({ groups, hidden }: MatchesToolBlock) {
  return (
    <div className="tool-list">
      {groups.map(({ path, lines }, group) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a result does not change
        <section key={group}>
          <p className="tool-match-file">
            <FileLink path={path} />
          </p>
          <ul>
            {lines.map(({ line, text }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a result does not change
              <li key={index} className="tool-match">
                <span className="tool-match-line tabular">{line}</span>
                <span className="truncate">{text.slice(0, MAX_MATCH_CHARS).trimStart()}</span>
              </li>
            ))}
          </ul>
        </section>
      ))}
      <MoreHiddenNote count={hidden} />
    </div>
  );
}

/**
 * The label serves as the React key, so labels must be unique within a block. `bdi` keeps a
 * right-to-left value from reordering the text around it.
 */
const ToolFields = ({ rows }: FieldsToolBlock) => (
  <dl className="tool-list tool-fields">
    {rows.map(({ label, value }) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>
          <bdi>{value}</bdi>
        </dd>
      </div>
    ))}
  </dl>
);

function ToolNote({ role, text, code }: NoteToolBlock) {
  const isError = role === 'error';
  const NoteIcon = isError ? AlertIcon : InfoIcon;
  return (
    <p className={joinClassNames('tool-note', isError && 'is-error')}>
      <NoteIcon size={13} />
      <span>
        {text} {code && <span className="tool-note-code">({code})</span>}
      </span>
    </p>
  );
}

/**
 * There is no case for `note`, since `ToolBlock` draws notes itself. A kind without a case would
 * fall out of the switch and yield `undefined`.
 */
function ToolBlockBody({ block, wraps }: { block: SheetBlock; wraps: boolean }): ReactNode {
  switch (block.kind) {
    case 'code':
      return <CodeText block={block} wraps={wraps} />;
    case 'diff':
      return <DiffSheet hunks={block.hunks} language={block.lang} />;
    case 'files':
      return <ToolFileList {...block} />;
    case 'matches':
      return <ToolMatchList {...block} />;
    case 'fields':
      return <ToolFields {...block} />;
  }
}

function FoldedBlock(props: { block: SheetBlock; isLive: boolean; wraps: boolean }) {
  const { block, isLive, wraps } = props;
  // Depends on the identity of the block: a new block object has its beginning worked out again,
  // even with equal content.
  const { beginning, moreLines } = useMemo(() => beginningOf(block), [block]);
  // While the call runs, the whole block is drawn and 0 is given as the number of further lines.
  // Afterwards the beginning stands in until the fold reports that it is whole.
  return (
    <Fold isLive={isLive} moreLines={isLive ? 0 : moreLines}>
      {(isWhole) => <ToolBlockBody block={isWhole || isLive ? block : beginning} wraps={wraps} />}
    </Fold>
  );
}

interface ToolBlockProps {
  block: ToolResultBlock;
  /** Shows the name of the block; otherwise only screen readers get it. */
  showsName: boolean;
  plain: boolean;
  isLive: boolean;
  wraps: boolean;
}

function ToolBlock({ block, showsName, plain, isLive, wraps }: ToolBlockProps) {
  const { t } = useTranslator();
  // A label that the block brings itself wins over the translated name of its role.
  const label = block.label ?? t(TOOL_BLOCK_LABEL_KEYS[block.role]);
  // The copy button takes its text from the full block, not from the beginning that a closed fold
  // shows.
  return (
    <section className={joinClassNames('tool-block', `is-${block.kind}`, plain && 'is-plain')}>
      <div className="tool-row-section-head">
        <span className={showsName ? undefined : 'sr-only'}>{label}</span>
        {!plain && <BlockCopyButton text={blockCopyText(block)} label={label} />}
      </div>
      {block.kind === 'note' ? (
        <ToolNote {...block} />
      ) : (
        <FoldedBlock block={block} isLive={isLive} wraps={wraps} />
      )}
    </section>
  );
}

export interface ToolBlocksProps {
  blocks: readonly ToolResultBlock[];
  /** Leaves out headings and copy buttons. */
  plain?: boolean;
  /** The call still runs. */
  isLive?: boolean;
  /** Breaks long lines, so that nothing is out of sight at the right. Names no blocks. */
  wraps?: boolean;
}

/** The arguments and the result of a call. */
export const ToolBlocks = memo(function ToolBlocks(props: ToolBlocksProps) {
  const { blocks, plain = false, isLive = false, wraps = false } = props;
  // Notes do not count: a code block with a note gives 1 and shows no names, while a code block
  // with a diff gives 2 and names both.
  const needsNames = !plain && !wraps && blocks.filter(({ kind }) => kind !== 'note').length > 1;
  return blocks.map((block, index) => (
    <ToolBlock
      // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the body
      key={index}
      block={block}
      showsName={needsNames && block.kind !== 'note'}
      plain={plain}
      isLive={isLive}
      wraps={wraps}
    />
  ));
});
