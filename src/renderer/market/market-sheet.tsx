import './market-sheet.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Notice, SideSheet, type SideSheetProps, Skeleton } from '#renderer/kit';
import { legibleName } from '#shared/legible';
import { nameGlyph, VerifiedMark } from './market-view.tsx';

export interface MarketSheetProps
  extends Pick<SideSheetProps, 'open' | 'busy' | 'closeLabel' | 'onClose' | 'footer'> {
  name: string;
  /** What kind of thing it is; the first letter of its name unless it is given. */
  mark?: ReactNode;
  /** Says that it is verified; absent for all others. */
  verifiedLabel?: string | false | undefined;
  /** The second line: its id, author or address. */
  facts?: readonly (string | undefined)[];
  /** What one can do with it, and what is to know before: always in sight. */
  lead?: ReactNode;
  /** Details are on their way, under this name. */
  loadingLabel?: string | false;
  /** Why there are no details. */
  problem?: string | undefined;
  onRetry?(): void;
  /** `SheetSection`s. */
  children?: ReactNode;
}

/** What there is to read of an entry before it is installed. */
export function MarketSheet(props: MarketSheetProps) {
  const { name, mark, verifiedLabel, facts = [], lead, loadingLabel, problem, onRetry } = props;
  const { t } = useTranslator();
  const shownName = legibleName(name);
  return (
    <SideSheet
      hasRule
      className="market-sheet"
      open={props.open ?? true}
      busy={props.busy ?? false}
      closeLabel={props.closeLabel}
      onClose={props.onClose}
      footer={props.footer}
      initialFocus="dialog"
      title={
        <>
          <span className="market-mark" aria-hidden="true">
            {mark ?? nameGlyph(shownName)}
          </span>
          <bdi>{shownName}</bdi>
          {verifiedLabel && <VerifiedMark label={verifiedLabel} />}
        </>
      }
      description={legibleName(facts.filter(Boolean).join(' · '))}
      lead={lead && <div className="market-sheet-lead">{lead}</div>}
    >
      {loadingLabel && <Skeleton lines={6} label={loadingLabel} />}
      {problem && (
        <Notice
          tone="error"
          title={problem}
          actions={
            onRetry && (
              <Button size="sm" onClick={onRetry}>
                {t('errors.action.retry')}
              </Button>
            )
          }
        />
      )}
      {props.children}
    </SideSheet>
  );
}

export function SheetSection(props: { title: string; mark?: ReactNode; children: ReactNode }) {
  return (
    <section className="sheet-section">
      {props.mark && <span className="market-mark">{props.mark}</span>}
      <h3>{props.title}</h3>
      {props.children}
    </section>
  );
}

/** Names and what they stand for, in two columns. Those without a value are left out. */
export function SheetFacts({ facts }: { facts: readonly (readonly [string, ReactNode])[] }) {
  return (
    <dl className="sheet-facts">
      {facts.map(
        ([label, value]) =>
          value && (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  );
}
