/*
 * Lists the subscriptions a user has bought, with the status, usage and dates of each.
 * `SubscriptionUsageList` obtains one current time, works out title and status from it and the
 * plans, and hands them to a `Subscription` per entry. That one derives the usage figures and lays
 * them out as `Fact` pairs, with `Moment` for dates and the shared balance component for amounts.
 * Nothing here changes a subscription.
 */
import './subscriptions.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { type Status, StatusMark } from '#renderer/kit';
import type { AccountFeatures, AccountPlan, AccountSubscription } from '#shared/account';
import { type ShownSubscriptionStatus, shownStatus, subscriptionUsage } from '../state/billing.ts';
import { useTime } from '../state/use-time.ts';
import { AccountBalanceAmount } from './balance.tsx';

export interface SubscriptionUsageListProps {
  subscriptions: readonly AccountSubscription[];
  plans: readonly AccountPlan[];
  features: AccountFeatures;
}

/**
 * Being a `Record`, this fails to compile when a status has no mark. Expired and cancelled share
 * one, so the status text beside the mark is what tells them apart.
 */
const MARKS: Record<ShownSubscriptionStatus, Status> = {
  active: 'completed',
  scheduled: 'selected',
  expired: 'stopped',
  cancelled: 'stopped',
  unknown: 'failed',
};

/** The user's subscriptions, and how much of each is used. */
export function SubscriptionUsageList(props: SubscriptionUsageListProps) {
  const { subscriptions, plans, features } = props;
  const { t } = useTranslator();
  // Each subscription adds three entries, so two of them give six. Some entries may be undefined,
  // as a subscription need not have a next reset.
  const now = useTime(
    subscriptions.flatMap(({ startsAt, expiresAt, nextResetAt }) => [
      startsAt,
      expiresAt,
      nextResetAt,
    ]),
  );
  // This return has to stay below the hooks, which React requires to run in the same order on each
  // render.
  if (subscriptions.length === 0) return null;
  return (
    <section className="account-section" aria-label={t('account.purchasedSubscriptions')}>
      <div className="account-section-head">
        <h3 className="account-caption">{t('account.purchasedSubscriptions')}</h3>
        <p className="account-note">{t('account.subscriptionDatesNotice')}</p>
      </div>
      {subscriptions.map((subscription) => (
        <Subscription
          key={subscription.id}
          subscription={subscription}
          title={
            plans.find(({ id }) => id === subscription.planId)?.title ??
            t('account.subscriptionPlanFallback', { id: subscription.planId })
          }
          status={shownStatus(subscription, now)}
          features={features}
        />
      ))}
    </section>
  );
}

interface SubscriptionProps {
  subscription: AccountSubscription;
  /**
   * The title of the plan, or a fallback text with the plan's id when `plans` has no such plan.
   */
  title: string;
  /**
   * Worked out by the parent, so that all rows are judged by the same moment.
   */
  status: ShownSubscriptionStatus;
  features: AccountFeatures;
}

function Subscription({ subscription, title, status, features }: SubscriptionProps) {
  const { t, language } = useTranslator();
  const { startsAt, expiresAt, nextResetAt, group } = subscription;
  // Without usage, a note replaces the bar and the three amounts. With it, a `remaining` of null
  // and a `total` of 0 both read as unlimited.
  const usage = subscriptionUsage(subscription);
  const amount = (units: number) => <AccountBalanceAmount amount={units} features={features} />;
  // Null becomes undefined, so one comparison covers a missing usage and a usage without a
  // percentage. Comparing with undefined also keeps 0 visible as a real value. A percentage of
  // 12.345 is written as 12.3, while the bar keeps the exact width.
  const percent = usage?.percent ?? undefined;
  const statusText = t(`account.subscriptionStatus.${status}`);
  return (
    <article className="account-subscription">
      <header>
        <StatusMark status={MARKS[status]} label={statusText} />
        <h4>{title}</h4>
        <p>{statusText}</p>
        <p className="tabular">
          {usage && percent === undefined && t('account.unlimitedQuota')}
          {percent !== undefined &&
            t('account.quotaPercent', {
              percent: percent.toLocaleString(language, { maximumFractionDigits: 1 }),
            })}
        </p>
      </header>
      {percent !== undefined && (
        <div
          role="progressbar"
          className="account-quota"
          aria-label={t('account.quotaProgress', { name: title })}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={percent}
        >
          <span style={{ width: `${percent}%` }} />
        </div>
      )}
      {!usage && <p className="account-note">{t('account.usageUnavailable')}</p>}
      <dl>
        {usage && (
          <>
            <Fact name={t('account.quotaUsed')}>{amount(usage.used)}</Fact>
            <Fact name={t('account.quotaRemaining')}>
              {usage.remaining === null ? t('account.unlimitedQuota') : amount(usage.remaining)}
            </Fact>
            <Fact name={t('account.quotaTotal')}>
              {usage.total === 0 ? t('account.unlimitedQuota') : amount(usage.total)}
            </Fact>
          </>
        )}
        {group && <Fact name={t('account.group')}>{group}</Fact>}
        <Fact name={t('account.startsAt')}>
          <Moment at={startsAt} />
        </Fact>
        {nextResetAt !== undefined && (
          <Fact name={t('account.nextResetAt')}>
            <Moment at={nextResetAt} />
          </Fact>
        )}
        <Fact name={t('account.expiresAt')}>
          <Moment at={expiresAt} />
        </Fact>
      </dl>
    </article>
  );
}

/**
 * The `div` around a `dt` and `dd` pair is valid directly inside a `dl`, so this belongs nowhere
 * else.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd className="tabular">{children}</dd>
    </div>
  );
}

function Moment({ at }: { at: number | undefined }) {
  const { t, language } = useTranslator();
  // Times come in seconds and `Date` takes milliseconds: 1700000000 becomes
  // 2023-11-14T22:13:20.000Z. An undefined time turns into NaN and so into an invalid date,
  // whereas 0 is a valid one in 1970.
  const date = new Date((at ?? Number.NaN) * 1000);
  // Has to come before `toISOString`, which throws a RangeError on an invalid date.
  if (Number.isNaN(date.getTime())) return t('account.dateUnavailable');
  return (
    <time dateTime={date.toISOString()}>
      {date.toLocaleString(language, {
        year: 'numeric',
        month: '2-digit',
        day: '2-digit',
        hour: '2-digit',
        minute: '2-digit',
        second: '2-digit',
        hourCycle: 'h23',
        timeZoneName: 'short',
      })}
    </time>
  );
}
