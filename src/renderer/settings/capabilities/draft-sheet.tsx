import './draft-sheet.css';
import { type ReactNode, useState } from 'react';
import { errorText } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Field, SettingsToggle, SideSheet, StatusMark, Textarea } from '#renderer/kit';
import { isSameData } from '#renderer/store';
import type { Place } from '#shared/projects';
import type { TextKey } from '#shared/texts';
import { ChangedElsewhere } from '../projects/changed-elsewhere.tsx';

/** Which sheet is open, and on what. It still shows that while it closes. */
export function useSheet<Subject>() {
  const [sheet, setSheet] = useState<{ subject: Subject; number: number; isOpen: boolean }>();
  return {
    sheet: sheet && {
      ...sheet,
      /** Leaves a sheet alone that was opened since. */
      close: () =>
        setSheet((last) => (last?.number === sheet.number ? { ...last, isOpen: false } : last)),
    },
    open: (subject: Subject) =>
      setSheet((last) => ({ subject, number: (last?.number ?? 0) + 1, isOpen: true })),
  };
}

export type Draft<Fields> = ReturnType<typeof useDraft<Fields>>;

/** What the user writes in a sheet, until it is saved. A failure loses nothing of it. */
export function useDraft<Fields>(options: {
  start: Fields;
  problemOf(fields: Fields): TextKey | undefined;
  save(fields: Fields): Promise<unknown>;
  /** What is stored now, of something that others can change as well: a file, for instance. */
  read?(): Promise<Fields | undefined>;
}) {
  /** The version that the next save replaces. */
  const [known, setKnown] = useState(options.start);
  const [fields, setFields] = useState(known);
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string>();
  const [isOutdated, setOutdated] = useState(false);
  return {
    fields,
    isOutdated,
    /** Takes what others have written meanwhile, in the place of the draft. */
    takeStored() {
      setFields(known);
      setOutdated(false);
    },
    problem: options.problemOf(fields),
    isChanged: fields !== known,
    isSaving,
    failure,
    change(part: Partial<Fields>) {
      setFailure(undefined);
      setFields((last) => ({ ...last, ...part }));
    },
    async save() {
      if (isSaving) return;
      setSaving(true);
      setFailure(undefined);
      try {
        const stored = await options.read?.();
        const isNews = stored !== undefined && !isSameData(stored, known);
        if (isNews) setKnown(stored);
        else await options.save(fields);
        setOutdated(isNews);
      } catch (error) {
        setFailure(errorText(error));
      }
      setSaving(false);
    },
  };
}

export interface DraftSheetProps {
  open: boolean;
  title: TextKey;
  hint?: string;
  draft: Omit<Draft<unknown>, 'fields' | 'change'>;
  /** Nothing was typed that a problem could be about. */
  isPristine: boolean;
  /** Something else than saving keeps the sheet open. */
  isBusy?: boolean;
  /** At the left of its buttons. */
  aside?: ReactNode;
  onClose(): void;
  children: ReactNode;
}

/** Something of the user to write or to edit. */
export function DraftSheet(props: DraftSheetProps) {
  const { open, title, hint, draft, isPristine, isBusy = false, aside, onClose, children } = props;
  const { problem, failure, isChanged, isSaving, save } = draft;
  const { t } = useTranslator();
  const shown = failure ?? (problem && !isPristine ? t(problem) : undefined);
  return (
    <SideSheet
      open={open}
      className="draft-sheet"
      title={t(title)}
      description={hint}
      busy={isSaving || isBusy}
      // A press beside the sheet would lose what was typed.
      staysOpen={isChanged}
      onClose={onClose}
      footer={
        <>
          {aside}
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="primary"
            disabled={isSaving || problem !== undefined}
            title={problem && t(problem)}
            onClick={save}
          >
            {t(isSaving ? 'common.saving' : 'common.save')}
          </Button>
        </>
      }
    >
      {draft.isOutdated && <ChangedElsewhere onLoad={draft.takeStored} />}
      {children}
      <p className="draft-problem" role="alert">
        {shown && (
          <>
            <StatusMark status="failed" label={t('extensions.mcp.state.failed')} />
            {shown}
          </>
        )}
      </p>
    </SideSheet>
  );
}

/** Where it is active, in words, and whether it is. */
export function ActiveField(props: {
  level: Place['level'];
  projectName?: string | undefined;
  hint: string;
  name: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
}) {
  const { level, projectName, hint, name, isOn, onChange } = props;
  const { t } = useTranslator();
  return (
    <Field label={t('settings.scope')} hint={hint}>
      <div className="draft-active">
        {level === 'project'
          ? t('settings.projectScope', { project: projectName || t('settings.currentProject') })
          : t('settings.globalScope')}
        <SettingsToggle
          label={t('common.labelled', { label: t('settings.enableCapability'), value: name })}
          checked={isOn}
          onChange={() => onChange(!isOn)}
        />
      </div>
    </Field>
  );
}

/** A document of the user, with its size. */
export function DocumentField(props: {
  label: string;
  hint?: string;
  placeholder: string;
  rows: number;
  maxBytes: number;
  value: string;
  onChange(value: string): void;
}) {
  const { label, hint, maxBytes, value, onChange, ...area } = props;
  const { t } = useTranslator();
  const bytes = new TextEncoder().encode(value).length;
  const size = t('extensions.skills.bytes', {
    used: Math.round(bytes / 1024),
    max: maxBytes / 1024,
  });
  const isNear = bytes > maxBytes * 0.8;
  return (
    <Field
      label={label}
      {...(hint !== undefined && { hint })}
      aside={
        <span className={(bytes > maxBytes && 'is-over') || (isNear && 'is-near') || undefined}>
          {size}
        </span>
      }
    >
      <Textarea
        {...area}
        className="draft-document"
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    </Field>
  );
}
