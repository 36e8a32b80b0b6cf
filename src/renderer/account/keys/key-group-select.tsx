/*
 * Lets the user choose a key's group and, for the group "auto", the order in which groups are
 * tried and whether to retry across groups. The routing belongs to the caller: each change goes
 * out as a whole new KeyRouting and comes back as value. Only the tick for an order of one's own
 * is kept here, and while it is set, GroupOrder edits the list.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Checkbox, Field, OrderedNames, PlusIcon, Select } from '#renderer/kit';
import type { KeyGroupOptions, KeyRouting } from '#shared/account';

export interface KeyGroupSelectProps {
  options: KeyGroupOptions;
  value: KeyRouting;
  busy: boolean;
  onChange(routing: KeyRouting): void;
}

/** Which groups answer a key's requests. */
export function KeyGroupSelect({ options, value, busy, onChange }: KeyGroupSelectProps) {
  const { t } = useTranslator();
  // Needs a state of its own, because an empty list alone can't tell the two cases apart: when the
  // last name is removed, autoGroups is empty, yet the list must stay open for adding.
  const [isCustom, setCustom] = useState(value.autoGroups.length > 0);
  const { groups, autoGroups: usualOrder, maxAutoGroups } = options;
  // The key's group may be missing from the offer. A disabled option then stands for it, so that
  // the select doesn't seem to show another group as chosen.
  const isKnown = groups.some(({ name }) => name === value.group);
  // Starts the routing afresh, since order and retry have controls only under "auto". Going from
  // "auto" with the order a, b to a group c gives group c, an empty order and no retry; going back
  // to "auto" gives an empty order with retry on.
  const chooseGroup = (group: string) => {
    setCustom(false);
    onChange({ group, autoGroups: [], crossGroupRetry: group === 'auto' });
  };
  // Keeps the group and the retry setting of the current value.
  const setOrder = (autoGroups: string[]) => onChange({ ...value, autoGroups });
  // Begins with the usual order, cut to the limit: with a, b, c and a limit of 2 the user starts
  // from a, b. Switching off sends the empty list, for which the usual order is shown as
  // inherited.
  const switchCustom = (next: boolean) => {
    setCustom(next);
    setOrder(next ? usualOrder.slice(0, maxAutoGroups) : []);
  };
  return (
    <>
      <Field label={t('account.group')} note={t('accountKeys.groupHint')}>
        <Select
          name="keyGroup"
          value={value.group}
          disabled={busy}
          onChange={(event) => chooseGroup(event.target.value)}
        >
          {!isKnown && (
            <option value={value.group} disabled>
              {t('accountKeys.groupUnavailable', { group: value.group })}
            </option>
          )}
          {groups.map(({ name, description, ratio }) => (
            <option key={name} value={name}>
              {name} — {description} ({ratio})
            </option>
          ))}
        </Select>
      </Field>
      {value.group === 'auto' && (
        <>
          <Checkbox
            name="keyCustomGroups"
            label={t('accountKeys.customOrder')}
            disabled={busy}
            checked={isCustom}
            onChange={(event) => switchCustom(event.target.checked)}
          />
          {isCustom ? (
            <GroupOrder
              options={options}
              order={value.autoGroups}
              busy={busy}
              onChange={setOrder}
            />
          ) : (
            <p className="account-note">
              {t('accountKeys.inheritOrder', {
                groups: usualOrder.join(' → ') || t('account.none'),
              })}
            </p>
          )}
          <Checkbox
            name="keyCrossGroupRetry"
            label={t('accountKeys.crossGroupRetry')}
            disabled={busy}
            checked={value.crossGroupRetry}
            onChange={(event) => onChange({ ...value, crossGroupRetry: event.target.checked })}
          />
        </>
      )}
    </>
  );
}

interface GroupOrderProps {
  options: KeyGroupOptions;
  order: readonly string[];
  busy: boolean;
  /**
   * Gets the complete new order, not just the name that changed.
   */
  onChange(order: string[]): void;
}

/**
 * Edits the order without keeping any of it. The select's value stays empty, so it returns to its
 * prompt after each pick, and the picked name is put at the end. At the limit it is disabled,
 * while moving and removing still work.
 */
function GroupOrder({ options, order, busy, onChange }: GroupOrderProps) {
  const { t } = useTranslator();
  const { groups, maxAutoGroups } = options;
  // Leaves out "auto", which can't be a member of its own order, and the names already in it, so
  // that none is added twice.
  const others = groups.filter(({ name }) => name !== 'auto' && !order.includes(name));
  return (
    <>
      <p className="account-note">{t('accountKeys.orderLimit', { max: maxAutoGroups })}</p>
      <OrderedNames
        className="key-groups"
        names={order}
        disabled={busy}
        textOf={{
          up: (group) => t('accountKeys.moveUp', { group }),
          down: (group) => t('accountKeys.moveDown', { group }),
          remove: (group) => t('accountKeys.removeGroup', { group }),
        }}
        onChange={onChange}
      />
      {order.length === 0 && <p className="account-note">{t('accountKeys.emptyOrder')}</p>}
      <div className="key-group-add">
        <PlusIcon size={14} />
        <Select
          name="keyAutoGroup"
          aria-label={t('accountKeys.addGroup')}
          value=""
          disabled={busy || order.length >= maxAutoGroups}
          onChange={(event) => onChange([...order, event.target.value])}
        >
          <option value="">{t('accountKeys.addGroup')}</option>
          {others.map(({ name }) => (
            <option key={name}>{name}</option>
          ))}
        </Select>
      </div>
    </>
  );
}
