import { type MouseEvent, type ReactNode, useContext } from 'react';
import {
  isWebAddress,
  openFileReference,
  openLink,
  openReference,
  parseReference,
  type ReferenceTarget,
  resolveWorkspacePath,
  splitReferences,
} from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { legible, legibleName } from '#shared/legible';
import { FollowContext } from '../scrolling/follow-context.ts';
import { fileMenuItems, linkMenuItems } from './menus.tsx';
import {
  decodeAddress,
  isVideoReference,
  splitBareAddresses,
  unwrapParenthesizedLink,
} from './places.ts';
import { MarkdownScopeContext } from './scope.ts';
import { LocalVideo } from './video.tsx';

interface AnchorProps {
  /** The link's target, for users who look before they press; see `LinkTooltip`. */
  goal: string;
  href: string;
  className?: string | undefined;
  onOpen(event: MouseEvent): void;
  onContextMenu(event: MouseEvent): void;
  children: ReactNode;
}

function Anchor({ goal, href, onOpen, ...props }: AnchorProps) {
  return (
    <a
      {...props}
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      data-goal={goal}
      onClick={onOpen}
    />
  );
}

const hasModifier = ({ metaKey, ctrlKey, shiftKey, altKey }: MouseEvent) =>
  metaKey || ctrlKey || shiftKey || altKey;

/** An address in its one spelling, in which letters of other scripts can't pass for Latin ones. */
const spelledOut = (url: string) => legibleName(URL.canParse(url) ? new URL(url).href : url);

const HOST = /(?<![\p{L}\p{N}.-])(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?![\p{L}\p{N}-])/giu;
const BEHIND_HOST = /(?<=[\p{L}\p{N}])[/?#]\S*/gu;
const UNSEEN = /[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}]/gu;

/** The hosts that somebody reads in a text, whatever lies unseen between their letters. */
function hostsIn(text: string): string[] {
  const seen = text.normalize('NFKC').replace(UNSEEN, '').replaceAll('。', '.');
  const names = seen.replace(BEHIND_HOST, '').match(HOST) ?? [];
  return names
    .filter((name) => parseReference(name)?.kind !== 'file')
    .map((name) => name.toLowerCase().replace(/^www\./, ''));
}

/** The host of a link whose own text reads like that of another one. */
function hiddenHost(url: string, text: string): string | undefined {
  const { hostname, username } = new URL(url);
  const own = hostname.replace(/^www\./, '');
  const isFileName = parseReference(text)?.kind === 'file';
  const isOther = !isFileName && hostsIn(text).some((shown) => shown !== own);
  return isOther || username ? hostname : undefined;
}

function WebLink({ url, text, children }: { url: string; text: string; children: ReactNode }) {
  const { openMenu } = useContext(MarkdownScopeContext);
  const host = isWebAddress(url) ? hiddenHost(url, text) : undefined;
  return (
    <Anchor
      goal={spelledOut(url)}
      href={url}
      onOpen={(event) => {
        // A press with a modifier key opens the link as the user's browser does.
        if (hasModifier(event)) return;
        event.preventDefault();
        openLink(url);
      }}
      onContextMenu={(event) => openMenu(event, { items: linkMenuItems(url) })}
    >
      {children}
      {host && ` (${host})`}
    </Anchor>
  );
}

function FileLink({ path, children }: { path: string; children: ReactNode }) {
  const { baseDir, openMenu } = useContext(MarkdownScopeContext);
  return (
    <Anchor
      goal={legibleName(path)}
      // The browser itself can't follow it.
      href={`file:${encodeURI(legibleName(path))}`}
      className="chat-file-link"
      onOpen={(event) => {
        event.preventDefault();
        void openFileReference({ path, baseDir });
      }}
      onContextMenu={(event) => openMenu(event, { items: fileMenuItems({ path, baseDir }) })}
    >
      {children}
    </Anchor>
  );
}

const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');

/** Scrolls to the heading that a link names, as far as it stands in the same text. */
function showHeading({ currentTarget }: MouseEvent, slug: string) {
  const headings = currentTarget.closest('.prose-chat')?.querySelectorAll('h1, h2, h3, h4, h5, h6');
  const heading = [...(headings ?? [])].find(
    ({ textContent }) => slugOf(textContent ?? '') === slug,
  );
  heading?.scrollIntoView({ block: 'start', behavior: 'smooth' });
}

/** The number of a footnote, as the way to it. */
export function FootnoteMark({ number }: { number: string }) {
  const { releaseFollow } = useContext(FollowContext);
  const show = ({ currentTarget }: MouseEvent) => {
    releaseFollow();
    currentTarget
      .closest('.prose-chat')
      ?.querySelector(`[data-footnote="${number}"]`)
      ?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  };
  return (
    <sup>
      <button type="button" className="chat-text-link" onClick={show}>
        {number}
      </button>
    </sup>
  );
}

/** A link that a text contains. One that leads nowhere known is only text. */
export function MarkdownLink(props: { href: string; text: string; children: ReactNode }) {
  const { text, children } = props;
  const href = unwrapParenthesizedLink(props.href.trim());
  const { workspaceRoot, baseDir } = useContext(MarkdownScopeContext);
  const { releaseFollow } = useContext(FollowContext);
  if (isVideoReference(href)) return <LocalVideo source={href} label={text} />;
  if ((isWebAddress(href) && URL.canParse(href)) || /^mailto:\S+$/i.test(href)) {
    return (
      <WebLink url={href} text={text}>
        {children}
      </WebLink>
    );
  }
  const address = decodeAddress(href) ?? href;
  if (address.startsWith('#')) {
    return (
      <button
        type="button"
        className="chat-text-link"
        onClick={(event) => {
          releaseFollow();
          showHeading(event, address.slice(1).toLowerCase());
        }}
      >
        {children}
      </button>
    );
  }
  const isOther = /^[a-z][a-z0-9+.-]+:/i.test(address);
  // "#L12" names a line.
  const file = address.replace(/#L\d.*$/, '');
  const path = isOther ? undefined : resolveWorkspacePath(file, workspaceRoot, baseDir);
  return path ? <FileLink path={path}>{children}</FileLink> : children;
}

function TargetLink({ target, text }: { target: ReferenceTarget; text: string }) {
  return target.kind === 'file' ? (
    <FileLink path={target.path}>{legibleName(text)}</FileLink>
  ) : (
    <WebLink url={target.url} text={text}>
      {legibleName(text)}
    </WebLink>
  );
}

function References({ text }: { text: string }) {
  const { workspaceRoot, baseDir } = useContext(MarkdownScopeContext);
  const segments = splitReferences(text, workspaceRoot, baseDir);
  return segments.map((segment, index) =>
    segment.kind === 'text' ? (
      segment.text
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: a segment is its place in the text
      <TargetLink key={index} target={segment.target} text={segment.text} />
    ),
  );
}

/** Words, with the files and addresses among them as links. */
export function LinkedText({ text }: { text: string }) {
  const parts = splitBareAddresses(text);
  return parts.map(({ text: part, url }, index) =>
    url ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <TargetLink key={index} target={{ kind: 'url', url }} text={part} />
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: as above
      <References key={index} text={part} />
    ),
  );
}

/**
 * Code within a line, with the marks right behind it. One that names a file or an address opens it: such
 * a button would leave the marks to the next line.
 */
export function MarkdownCode({ text, marks }: { text: string; marks: string }) {
  const { t } = useTranslator();
  const { workspaceRoot, baseDir, openMenu } = useContext(MarkdownScopeContext);
  const target = parseReference(text, workspaceRoot, baseDir);
  if (!target) {
    return (
      <>
        <code>{legible(text)}</code>
        {marks}
      </>
    );
  }
  const isFile = target.kind === 'file';
  const button = (
    <button
      type="button"
      className="chat-code-link"
      title={t(isFile ? 'chat.previewFile' : 'chat.previewUrl')}
      onClick={() => (isFile ? openFileReference({ path: text, baseDir }) : openReference(target))}
      onContextMenu={(event) => {
        if (isFile) openMenu(event, { items: fileMenuItems({ path: text, baseDir }) });
      }}
    >
      <code>{legibleName(text)}</code>
    </button>
  );
  if (!marks) return button;
  return (
    <span className="chat-code-link-end">
      {button}
      {marks}
    </span>
  );
}
