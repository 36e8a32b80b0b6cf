import './settings-row.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import type { TextKey } from '#shared/texts';
import { HelpIcon } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { StatusMark } from './status-mark.tsx';

/** The name of a row or card. */
type Named =
  /** The search leads to it by this text. */
  | { titleKey: TextKey; title?: undefined }
  /** A name that is no text key, for rows that are no setting of the application's own. */
  | { title: string; titleKey?: undefined };

interface CardProps {
  /** Hides the title from view but not from screen readers, where the first row says the same. */
  isTitleHidden?: boolean;
  /** Help behind a question mark. */
  description?: string;
  /** How many there are of what it lists. */
  count?: number;
  /** At the end of its heading: what adds another one. */
  action?: ReactNode;
  /** `SettingsRow`s. */
  children: ReactNode;
}

export type SettingsCardProps = CardProps & (Named | { title?: undefined; titleKey?: undefined });

/** Settings that belong together, under their heading. */
export function SettingsCard(props: SettingsCardProps) {
  const { titleKey, isTitleHidden, description, count = 0, action, children } = props;
  const { t } = useTranslator();
  const title = titleKey ? t(titleKey) : props.title;
  return (
    <section className="settings-card-block" data-setting={titleKey}>
      {title && (
        <div className="settings-card-heading-help">
          <h3 className={joinClassNames('settings-card-heading', isTitleHidden && 'sr-only')}>
            {title}
          </h3>
          {count > 0 && <span className="settings-card-count">{count}</span>}
          {description && <HelpIcon label={description} />}
          {action && <div className="settings-card-action">{action}</div>}
        </div>
      )}
      <div className="settings-panel">{children}</div>
    </section>
  );
}

export type SettingsRowProps = Named & {
  /** Help behind a question mark. */
  description?: string | undefined;
  /** A second line: what holds at the moment. */
  detail?: ReactNode;
  /** Why the last change was not kept. */
  problem?: ReactNode;
  /** The control, at the right edge. */
  children?: ReactNode;
};

export function SettingsRow(props: SettingsRowProps) {
  const { titleKey, description, detail, problem, children } = props;
  const { t } = useTranslator();
  return (
    <div className="settings-row" data-setting={titleKey}>
      <div className="settings-row-copy">
        <div className="settings-row-title">
          <span className="settings-row-name">{titleKey ? t(titleKey) : props.title}</span>
          {description && <HelpIcon label={description} />}
        </div>
        {detail && <div className="settings-row-detail">{detail}</div>}
        {problem && (
          <div className="settings-row-problem" role="alert">
            <StatusMark status="failed" label={t('chat.toolFailed')} />
            {problem}
          </div>
        )}
      </div>
      {children && <div className="settings-row-control">{children}</div>}
    </div>
  );
}
