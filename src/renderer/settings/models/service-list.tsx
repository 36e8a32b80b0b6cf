/*
 * Draws the user's providers as rows that can be opened, sorted, switched on or off and acted on
 * through a menu. The rows keep no provider data: a press ends in one of the `actions` from the
 * props, and what changed comes back through `providers`. Only a new order is held here for a
 * while, between the drop and the end of its save, and during that time sorting is off and each
 * row is busy. Pointer and key events on a row serve both sorting and opening, so the row's
 * handlers decide which of the two a press is for.
 */
import './service-list.css';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { errorText } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import {
  Badge,
  type BadgeProps,
  ConfirmMenuItem,
  joinClassNames,
  type ListMove,
  MenuItem,
  MoreMenu,
  moveInList,
  SettingsToggle,
  useAnyOverlayOpen,
  useSortable,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ProviderRow } from '#shared/models';
import type { TextKey } from '#shared/texts';
import { ServiceMonogram } from './service-monogram.tsx';

/** The actions on a provider. */
export interface ServiceActions {
  edit(provider: ProviderRow): void;
  copy(provider: ProviderRow): void;
  makeDefault(provider: ProviderRow): void;
  test(provider: ProviderRow): void;
  toggle(provider: ProviderRow): void;
  remove(provider: ProviderRow): void;
}

export interface ServiceListProps {
  providers: readonly ProviderRow[];
  defaultProviderId: string | undefined;
  isReady(provider: ProviderRow): boolean;
  /** Something is under way that the order has to wait for. */
  busy: boolean;
  /** The provider that is being changed, and the one that is being tested. */
  busyId: string | undefined;
  testingId: string | undefined;
  actions: ServiceActions;
}

/** The order that the user has given them, at once and until the stored one is the same. */
function usePersistedProviderOrder(providers: readonly ProviderRow[]) {
  // Undefined while the order from the props counts. A value also means that a save is under way,
  // so this one state is both the order on show and the lock against a second move.
  const [shown, setShown] = useState<readonly ProviderRow[]>();
  const isGone = useRef(false);
  useEffect(() => {
    // Set again on each mount, because React's Strict Mode runs the cleanup once and then the
    // effect anew with the same ref. Without this line the ref would stay true there, and `shown`
    // would never be cleared.
    isGone.current = false;
    return () => {
      isGone.current = true;
    };
  }, []);
  const move = async ([id]: readonly string[], to: ListMove) => {
    // A move during a save is dropped, not queued: it would be worked out from `providers`, which
    // do not have the first move yet.
    if (!id || shown) return;
    const next = moveInList(providers, id, to);
    // Getting the same array back counts as no move, so nothing is sent or locked.
    if (next === providers) return;
    setShown(next);
    const { refreshProviders, showToast } = useAppStore.getState();
    try {
      const { target: targetId, placement } = to;
      await api.reorderProviders({ id, targetId, placement });
      // The order is already stored at this point. A failed reading is therefore swallowed, or the
      // user would be told that the move had failed.
      await refreshProviders().catch(() => {});
    } catch (error) {
      const text = translator.t('settings.providerOrderFailed', { error: errorText(error) });
      showToast(text, { variant: 'error' });
    }
    // Reached after success and failure alike. After a failure the rows fall back to the order in
    // `providers`; after a success the list has been asked for again first, so that the old order
    // doesn't flash up in between.
    if (!isGone.current) setShown(undefined);
  };
  return { ordered: shown ?? providers, isSaving: shown !== undefined, move };
}

/** The user's providers. They are moved by dragging, and by the arrow keys on their rows. */
export function ServiceList(props: ServiceListProps) {
  const { providers, busy, busyId, testingId, defaultProviderId, actions } = props;
  const { ordered, isSaving, move } = usePersistedProviderOrder(providers);
  const sortable = useSortable({
    items: ordered,
    disabled: busy || isSaving || ordered.length < 2,
    onMove: (moved, to) => void move(moved, to),
    chip: ([id]) => ordered.find((provider) => provider.id === id)?.name,
  });
  return (
    <div className="model-provider-list" aria-busy={isSaving}>
      {ordered.map((provider) => {
        // Saving an order blocks every row, but a change or a test blocks only the row that it is
        // about.
        const { id } = provider;
        return (
          <ServiceRow
            key={id}
            provider={provider}
            isDefault={id === defaultProviderId}
            isReady={props.isReady(provider)}
            busy={isSaving || id === busyId || id === testingId}
            isTesting={id === testingId}
            actions={actions}
            className={sortable.classNameOf(id)}
            sorting={{ ...sortable.itemProps(id), ...sortable.handleProps(id) }}
          />
        );
      })}
      {sortable.chip}
    </div>
  );
}

interface ServiceRowProps {
  provider: ProviderRow;
  isDefault: boolean;
  isReady: boolean;
  busy: boolean;
  isTesting: boolean;
  actions: ServiceActions;
  className: string;
  /**
   * The type names the handle's props only, but the list puts the item's props into the same
   * object, and the row spreads them all onto its element.
   */
  sorting: ReturnType<ReturnType<typeof useSortable>['handleProps']>;
}

/** Parts of a row that do something of their own. */
const ROW_INTERACTIVE_SELECTOR = 'button, input, select, textarea, a, label';

/**
 * True for presses on the row itself: not on a control in it, nor in the menu that belongs to it.
 */
const isOnRow = ({ target, currentTarget }: MouseEvent) =>
  target instanceof Element &&
  currentTarget.contains(target) &&
  !target.closest(ROW_INTERACTIVE_SELECTOR);

/**
 * The host alone, for the line under the name. Text that is no full URL loses its scheme, if it
 * has one, and all from the first slash on: "host/v1" gives "host". If nothing is left, a dash
 * stands in.
 */
function endpointHostLabel(baseUrl: string): string {
  const host = URL.parse(baseUrl)?.host ?? baseUrl.replace(/^https?:\/\//i, '').split('/')[0];
  return host || '—';
}

type Mark = [TextKey, BadgeProps['tone']];

/**
 * Several marks can show at once, in the order of this array. A missing secret is only worth a
 * warning if the provider's way of signing in needs one, so `authKind` "none" gets no mark.
 */
const serviceRowBadges = ({ provider, isDefault, isTesting }: ServiceRowProps): Mark[] => {
  const { hasSecret, authKind, enabled } = provider;
  const marks: (Mark | false)[] = [
    isDefault && ['settings.default', 'success'],
    !hasSecret && authKind !== 'none' && ['settings.noSecret', 'warning'],
    !enabled && ['settings.providerDisabledBadge', 'neutral'],
    isTesting && ['settings.testing', 'neutral'],
  ];
  return marks.filter((mark) => mark !== false);
};

function ServiceRow(props: ServiceRowProps) {
  const { provider, busy, actions, sorting } = props;
  const { name, baseUrl, models, enabled } = provider;
  const { t } = useTranslator();
  // A press beside an open menu closes that, and does nothing else.
  const isMenuOpen = useAnyOverlayOpen();
  // Taken at pointer down and read at the click that follows. By then the menu may have closed,
  // and `isMenuOpen` alone would let the same press open the editor.
  const closesMenu = useRef(false);
  const open = (event: MouseEvent) => {
    if (!busy && !closesMenu.current && isOnRow(event)) actions.edit(provider);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds buttons of its own
    <div
      {...sorting}
      role="group"
      className={joinClassNames('model-provider-row', !enabled && 'is-disabled', props.className)}
      data-provider-id={provider.id}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter opens it, the arrows move it
      tabIndex={0}
      aria-disabled={busy || undefined}
      aria-label={t('settings.serviceRowLabel', { name })}
      onClick={open}
      onPointerDown={(event) => {
        closesMenu.current = isMenuOpen;
        // This handler stands after the spread `sorting` props and so replaces theirs, which is
        // why it has to call it. Presses on a button or toggle are held back, so that they don't
        // begin a drag.
        if (isOnRow(event)) sorting.onPointerDown(event);
      }}
      onKeyDown={(event) => {
        // Sorting sees each key first. Enter then opens the editor only if the row itself has the
        // focus, since Enter on a button inside bubbles up to here too; a key held down counts
        // once.
        sorting.onKeyDown(event);
        if (event.key !== 'Enter' || event.repeat || event.target !== event.currentTarget) return;
        event.preventDefault();
        if (!busy) actions.edit(provider);
      }}
    >
      <ServiceMonogram name={name} />
      <div className="model-provider-copy">
        <div className="model-provider-name">
          <span className="truncate">{name}</span>
          {serviceRowBadges(props).map(([key, tone]) => (
            <Badge key={key} tone={tone}>
              {t(key)}
            </Badge>
          ))}
        </div>
        <div className="settings-row-detail truncate">
          {endpointHostLabel(baseUrl)} ·{' '}
          {t('settings.providerModelCount', { count: models.length })}
        </div>
      </div>
      <SettingsToggle
        label={t('settings.enabledToggle')}
        checked={enabled}
        disabled={busy}
        onChange={() => actions.toggle(provider)}
      />
      <ServiceMenu {...props} />
    </div>
  );
}

function ServiceMenu({ provider, isDefault, isReady, busy, actions }: ServiceRowProps) {
  const { t } = useTranslator();
  // Closes the menu before the action runs. `action` is a key of `ServiceActions`, so an entry can
  // only name an action that takes just the provider.
  const item = (key: TextKey, action: keyof ServiceActions, close: () => void) => (
    <MenuItem
      onClick={() => {
        close();
        actions[action](provider);
      }}
    >
      {t(key)}
    </MenuItem>
  );
  return (
    <MoreMenu label={t('settings.serviceRowActions', { name: provider.name })} disabled={busy}>
      {(close) => (
        <>
          {item('settings.editProvider', 'edit', close)}
          {!isDefault && isReady && item('settings.makeDefault', 'makeDefault', close)}
          {item('settings.testConnection', 'test', close)}
          {item('settings.copyProvider', 'copy', close)}
          <ConfirmMenuItem
            question={t('settings.capabilityRemoveConfirm')}
            onConfirm={() => {
              // Runs only after the question was confirmed, and closes the menu first, as the
              // other entries do.
              close();
              actions.remove(provider);
            }}
          >
            {t('settings.delete')}
          </ConfirmMenuItem>
        </>
      )}
    </MoreMenu>
  );
}
