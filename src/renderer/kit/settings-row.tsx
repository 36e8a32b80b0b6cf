import './settings-row.css';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { HelpIcon } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { StatusMark } from './status-mark.tsx';

export interface SettingsCardProps {
  title?: ReactNode;
  /** For screen readers only, where the first row says the same. */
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

/** Settings that belong together, under their heading. */
export function SettingsCard(props: SettingsCardProps) {
  const { title, isTitleHidden, description, count = 0, action, children } = props;
  return (
    <section className="settings-card-block">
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

export interface SettingsRowProps {
  title: ReactNode;
  /** Help behind a question mark. */
  description?: string | undefined;
  /** A second line: what holds at the moment. */
  detail?: ReactNode;
  /** Why the last change was not kept. */
  problem?: ReactNode;
  /** The control, at the right edge. */
  children?: ReactNode;
}

export function SettingsRow({ title, description, detail, problem, children }: SettingsRowProps) {
  const { t } = useTranslator();
  return (
    <div className="settings-row">
      <div className="settings-row-copy">
        <div className="settings-row-title">
          <span className="settings-row-name">{title}</span>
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
