import { useTranslator } from '#renderer/foundation';
import type { AccountPlan } from '#shared/account';

/** How long a plan lasts, and the group that it leads to. */
export function usePlanFacts({ durationValue, durationUnit, group }: AccountPlan): string {
  const { t, find } = useTranslator();
  const unit = find(`account.units.${durationUnit}`) ?? durationUnit;
  const duration = t('account.duration', { count: durationValue, unit });
  return `${duration} · ${t('account.group')} ${group || t('account.none')}`;
}
