import './market-view.css';
import { BadgeCheck } from 'lucide-react';
import { memo, type ReactNode, useDeferredValue, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, EmptyState, Notice, SearchField, scaledIcon, useNearWindow } from '#renderer/kit';
import { legible, legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { EVERYTHING, type MarketEntry } from './entries.ts';
import { Pager, type PagerTexts } from './pager.tsx';
import type { Market } from './use-market.ts';

const VerifiedIcon = scaledIcon(BadgeCheck);

/** The most entries on a page, or that are drawn before one scrolls. */
const PAGE_SIZE = 24;

export interface MarketTexts {
  /** The name of the search field, shown while it is empty. */
  search: TextKey;
  /** The name of the group of categories. */
  categories: TextKey;
  allCategories: TextKey;
  loading: TextKey;
  empty: TextKey;
  verified: TextKey;
  loadMore?: TextKey;
  /** With them, the list is turned page by page; without, it goes on as one scrolls. */
  pager?: PagerTexts;
}

/** What one sees of an entry. Texts may come from strangers. */
export interface MarketRow {
  /** What kind of thing it is; the first letter of its name unless it is given. */
  mark?: ReactNode;
  isVerified?: boolean;
  /** What it is made of, in code: a command, an author. */
  object?: string | undefined;
  facts?: readonly (string | undefined)[];
  description?: string | undefined;
  /** Below the description. */
  details?: ReactNode;
  /** The button that installs it, or the words that say why there is none. */
  action: ReactNode;
  /** Stands beside the action, where entries lie side by side. */
  state?: string;
}

export interface MarketViewProps<Entry extends MarketEntry> {
  market: Market<Entry>;
  texts: MarketTexts;
  /** In their order; those of the entries, by name, unless it is given. */
  categories?: readonly string[];
  nameOfCategory?(category: string): string;
  /** Another function draws all entries anew: keep it while what it reads is the same. */
  rowOf(entry: Entry): MarketRow;
  /** Shows its details. Without it, the action alone can be pressed. Keep it, too. */
  onOpen?: ((entry: Entry) => void) | undefined;
  /** What a screen reader says of the entry's name, which opens it. */
  openLabel?: TextKey | undefined;
  /** The entry whose details are open. */
  openId?: string | undefined;
  /** Two lists side by side, for entries that say a lot. */
  isWide?: boolean;
  /** The page has a search field of its own. */
  hidesSearch?: boolean;
  /** What helps where nothing was found. */
  emptyActions?: ReactNode;
}

/** The first letter of a name, which stands for what has no icon. */
export const nameGlyph = (name: string) => [...name.trim()][0]?.toLocaleUpperCase() ?? '?';

export function VerifiedMark({ label }: { label: string }) {
  return (
    <span className="market-verified" role="img" aria-label={label} title={label}>
      <VerifiedIcon size={14} />
    </span>
  );
}

interface EntryRowProps<Entry extends MarketEntry>
  extends Pick<MarketViewProps<Entry>, 'rowOf' | 'onOpen' | 'openLabel'> {
  entry: Entry;
  isOpen: boolean;
  verified: TextKey;
}

function EntryRow<Entry extends MarketEntry>(props: EntryRowProps<Entry>) {
  const { entry, isOpen, verified, openLabel, onOpen } = props;
  const { t } = useTranslator();
  const row = props.rowOf(entry);
  const name = legibleName(entry.name);
  const facts = (row.facts ?? []).filter(Boolean).join(' · ');
  return (
    <li className="market-entry" data-open={isOpen || undefined}>
      <span className="market-mark" aria-hidden="true">
        {row.mark ?? nameGlyph(name)}
      </span>
      <div className="market-entry-head">
        {onOpen ? (
          <button
            type="button"
            className="market-entry-name plugins-card-hit"
            aria-label={openLabel && t(openLabel, { name })}
            onClick={() => onOpen(entry)}
          >
            <bdi>{name}</bdi>
          </button>
        ) : (
          <span className="market-entry-name">
            <bdi>{name}</bdi>
          </span>
        )}
        {row.isVerified && <VerifiedMark label={t(verified)} />}
        {row.object && <code className="truncate">{legibleName(row.object)}</code>}
        {facts && <span className="market-entry-facts">{legibleName(facts)}</span>}
      </div>
      {row.description && <p className="market-entry-description">{legible(row.description)}</p>}
      {row.details}
      <div className="market-entry-foot">
        {row.state && <span>{row.state}</span>}
        {row.action}
      </div>
    </li>
  );
}

/** A letter in the search draws only the entries that it brings. */
const KeptRow = memo(EntryRow) as typeof EntryRow;

/** Comes into sight when one has scrolled to the end of what is drawn. */
function ListEnd({ onReach }: { onReach(): void }) {
  const ref = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(ref);
  useEffect(() => {
    if (isNear) onReach();
  }, [isNear, onReach]);
  return <div ref={ref} />;
}

/** Entries to find, read and install. */
export function MarketView<Entry extends MarketEntry>(props: MarketViewProps<Entry>) {
  const { market, texts, nameOfCategory = (category) => category, isWide = false } = props;
  const { choice, choose, matching, isSearching, problem, warning } = market;
  // What was typed stands in its field before the list follows.
  const entries = useDeferredValue(market.entries);
  const { t } = useTranslator();
  const categories =
    props.categories ??
    [...new Set(matching.flatMap((entry) => entry.categories ?? []))]
      .filter(Boolean)
      .sort((left, right) => left.localeCompare(right));

  // What was turned to belongs to what was looked for.
  const sought = `${choice.category}\n${choice.query}`;
  const [turned, setTurned] = useState({ sought, page: 1 });
  const pages = Math.max(1, Math.ceil(entries.length / PAGE_SIZE));
  const page = Math.min(pages, turned.sought === sought ? turned.page : 1);
  const turn = (to: number) => setTurned({ sought, page: to });
  const shown = entries.slice(texts.pager ? (page - 1) * PAGE_SIZE : 0, page * PAGE_SIZE);

  const hasCategories = categories.length > 1 || choice.category !== '';
  const isEmpty = shown.length === 0;
  /** Nothing is said to be missing that is about to be drawn. */
  const isComing = isSearching || market.entries.length > 0;
  const root = useRef<HTMLDivElement>(null);
  const again = (
    <Button size="sm" busy={isSearching} onClick={market.searchAgain}>
      {t('errors.action.retry')}
    </Button>
  );
  return (
    <div
      ref={root}
      className={isWide ? 'market is-wide' : 'market'}
      aria-busy={isSearching || undefined}
    >
      {(hasCategories || !props.hidesSearch) && (
        <div className="market-bar">
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms */}
          <div className="market-categories" role="group" aria-label={t(texts.categories)}>
            {hasCategories &&
              ['', ...categories].map((category) => (
                <button
                  key={category}
                  type="button"
                  aria-pressed={category === choice.category}
                  onClick={() => choose({ category: category === choice.category ? '' : category })}
                >
                  {category ? nameOfCategory(category) : t(texts.allCategories)}
                </button>
              ))}
          </div>
          {!props.hidesSearch && (
            <SearchField
              placeholder={t(texts.search)}
              value={choice.query}
              onChange={(query) => choose({ query })}
            />
          )}
        </div>
      )}
      {problem && <Notice tone="error" title={problem} actions={again} />}
      {warning && !problem && (
        <Notice tone="warning" title={warning.title} actions={again}>
          {warning.text}
        </Notice>
      )}
      {isEmpty && isComing && (
        <div className="market-entries market-waiting" aria-hidden="true">
          <span />
          <span />
          <span />
          <span />
        </div>
      )}
      {isEmpty && !isComing && !problem && (
        <EmptyState
          title={t(texts.empty)}
          action={
            <div className="market-empty-actions">
              {(choice.query || choice.category) && (
                <Button onClick={() => choose(EVERYTHING)}>{t('project.clearSearch')}</Button>
              )}
              {props.emptyActions}
            </div>
          }
        />
      )}
      {!isEmpty && (
        <ul className="market-entries">
          {shown.map((entry) => (
            <KeptRow
              key={entry.id}
              entry={entry}
              isOpen={entry.id === props.openId}
              verified={texts.verified}
              rowOf={props.rowOf}
              onOpen={props.onOpen}
              openLabel={props.openLabel}
            />
          ))}
        </ul>
      )}
      <p className={isEmpty ? 'sr-only' : 'market-searching'} role="status">
        {isSearching && t(texts.loading)}
      </p>
      {!texts.pager && page < pages && (
        <ListEnd key={`${sought}\n${page}`} onReach={() => turn(page + 1)} />
      )}
      {market.hasMore && !isSearching && texts.loadMore && (
        <Button variant="ghost" disabled={market.isLoadingMore} onClick={market.loadMore}>
          {t(market.isLoadingMore ? 'common.loading' : texts.loadMore)}
        </Button>
      )}
      {texts.pager && pages > 1 && (
        <Pager
          texts={texts.pager}
          page={page}
          pages={pages}
          total={entries.length}
          onTurn={(to) => {
            turn(to);
            // One reads on from the top.
            root.current?.scrollIntoView();
          }}
        />
      )}
    </div>
  );
}
