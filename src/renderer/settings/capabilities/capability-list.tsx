import './capability-list.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  EditIcon,
  joinClassNames,
  MoreMenu,
  Notice,
  SettingsToggle,
  Skeleton,
  TooltipButton,
} from '#renderer/kit';
import { nameGlyph } from '#renderer/market';
import { legible, legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import type { Entries, Entry } from './use-capability-data.ts';

/** Groups of entries, or what stands in their place until they can be had. */
export function CapabilityListPanel(props: {
  entries: Pick<Entries<unknown>, 'all' | 'isLoading' | 'problem' | 'reload'>;
  children: ReactNode;
}) {
  const { all, isLoading, problem, reload } = props.entries;
  const { t } = useTranslator();
  if (problem !== undefined && !isLoading) {
    return (
      <div className="capability-problem">
        <Notice
          tone="error"
          title={problem}
          actions={
            <Button size="sm" onClick={reload}>
              {t('errors.action.retry')}
            </Button>
          }
        />
      </div>
    );
  }
  if (!all) {
    return (
      <div className="capability-problem">
        <Skeleton lines={6} label={t('settings.loadingCapabilities')} />
      </div>
    );
  }
  return (
    <div aria-busy={isLoading}>
      <p className="sr-only" aria-live="polite">
        {isLoading && t('settings.capabilityRefreshing')}
      </p>
      {props.children}
    </div>
  );
}

/** Stands in place of the groups while no entry has the user's words. */
export function NothingFound({ onClear }: { onClear(): void }) {
  const { t } = useTranslator();
  return (
    <div className="capability-empty">
      {t('settings.capabilityNoMatches')}
      <Button size="sm" onClick={onClear}>
        {t('settings.clearSearch')}
      </Button>
    </div>
  );
}

export function CapabilityGroup(props: {
  label: string;
  /** The search leads to it by this text. */
  setting: TextKey;
  /** Where its documents lie. */
  folder?: string | undefined;
  count: number;
  /** At the right edge. */
  actions?: ReactNode;
  /** Below the entries. */
  note?: ReactNode;
  /** Stands there while the group has no entries. */
  empty?: ReactNode;
  children: ReactNode;
}) {
  const { label, setting, folder, count, actions, note, empty, children } = props;
  const { t } = useTranslator();
  return (
    <section className="capability-group" data-setting={setting}>
      <header>
        <h2>{label}</h2>
        <span title={t('settings.capabilityCount', { count })}>{count}</span>
        {folder && (
          <code className="truncate" title={folder}>
            {folder}
          </code>
        )}
        {actions && <div className="capability-group-actions">{actions}</div>}
      </header>
      {count === 0 ? (
        <div className="capability-empty">{empty}</div>
      ) : (
        <ul aria-label={label}>{children}</ul>
      )}
      {note}
    </section>
  );
}

/** What one sees of an entry. Texts may come from strangers. */
export interface CapabilityLook {
  name: string;
  /** What kind of thing it is; the first letter of its name unless it is given. */
  mark?: ReactNode;
  /** What the mark and the group say to those who see them. */
  hiddenFacts?: readonly string[];
  /** What it is made of, in code: a command, an address. */
  object?: string | undefined;
  facts?: ReactNode;
  description?: string | undefined;
  tools?: readonly string[] | undefined;
  /** Below the description. */
  notes?: readonly string[] | undefined;
}

export interface CapabilityRowProps {
  look: CapabilityLook;
  entry: Entry<unknown>;
  isBusy: boolean;
  onSwitch(): void;
  /** Absent for one that can't be edited. */
  onEdit?: (() => void) | undefined;
  /** Always in sight, before the switch. */
  control?: ReactNode;
  /** Comes into sight with the row's buttons. */
  button?: ReactNode;
  /** The items of its menu; `close` ends the menu. */
  menu?: ((close: () => void) => ReactNode) | undefined;
}

export function CapabilityRow(props: CapabilityRowProps) {
  const { look, entry, isBusy, onSwitch, onEdit, control, button, menu } = props;
  const { t } = useTranslator();
  const name = legibleName(look.name);
  const description = look.description?.trim() || t('settings.noCapabilityDescription');
  return (
    <li
      className={joinClassNames('capability-row', !entry.isOn && 'is-off')}
      aria-busy={isBusy || undefined}
    >
      <span className="market-mark" aria-hidden="true">
        {look.mark ?? nameGlyph(name)}
      </span>
      <div className="capability-copy">
        <div className="capability-head">
          <h3 className="truncate">
            <bdi>{name}</bdi>
          </h3>
          {look.hiddenFacts && <span className="sr-only">{look.hiddenFacts.join(', ')}</span>}
          {look.object && (
            <code className="truncate" title={legibleName(look.object)}>
              {legibleName(look.object)}
            </code>
          )}
          {look.facts}
        </div>
        <p className="truncate" title={legible(description)}>
          {legible(description)}
        </p>
        {look.notes?.map((note) => (
          <p key={note}>{legible(note)}</p>
        ))}
        {look.tools && look.tools.length > 0 && (
          <p className="capability-tools">
            {look.tools.map((tool) => (
              <code key={tool}>{legibleName(tool)}</code>
            ))}
          </p>
        )}
      </div>
      <div className="capability-controls">
        {(button || onEdit || menu) && (
          <div className="capability-buttons">
            {button}
            {onEdit && (
              <TooltipButton
                className="icon-btn"
                tooltip={t('settings.editMcp')}
                ariaLabel={t('settings.editMcpOf', { name })}
                disabled={isBusy}
                onClick={onEdit}
              >
                <EditIcon size={15} />
              </TooltipButton>
            )}
            {menu && (
              <MoreMenu
                label={t('extensions.skills.rowActions', { name })}
                disabled={isBusy}
                iconSize={15}
              >
                {menu}
              </MoreMenu>
            )}
          </div>
        )}
        {control}
        <SettingsToggle
          label={t('settings.toggleCapability', { name })}
          checked={entry.isOn}
          busy={isBusy}
          onChange={onSwitch}
        />
      </div>
    </li>
  );
}
