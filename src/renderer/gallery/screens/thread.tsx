/*
 * Supplies the pieces that conversations are built from: message rows, tool rows, a code block and
 * a permission request. The tool examples go through one row component, which decides how icon,
 * texts and output are arranged. Words of the interface come from the translator, while file
 * names, commands and output are fixed. The pieces hold no state, so what they show follows from
 * their properties and the language.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Badge, Button, type Icon, joinClassNames, Spinner } from '#renderer/kit';
import { CopyIcon, EditIcon, ReadIcon, RunIcon, SearchIcon, ShieldIcon } from '../icons.ts';
import './thread.css';

export function UserMessage({ children }: { children: ReactNode }) {
  return <article className="message-row user">{children}</article>;
}

/**
 * A running turn differs from a finished one by a class alone; the content is up to the caller.
 */
export function AssistantTurn(props: { isRunning?: boolean; children: ReactNode }) {
  return (
    <article className={joinClassNames('message-row assistant', props.isRunning && 'is-running')}>
      {props.children}
    </article>
  );
}

/**
 * The optional parts leave no empty elements behind: without chips or children, their wrappers are
 * not rendered.
 */
interface ToolRowProps {
  icon: Icon;
  verb: string;
  summary: string;
  chips?: ReactNode;
  isRunning?: boolean;
  children?: ReactNode;
}

/**
 * The icon is renamed to a capital letter because JSX takes a lower-case tag for an HTML element.
 * While running, the spinner stands in the icon's place within the same margin element. The
 * children go into a pre, so their spaces and line breaks are kept.
 */
export function ToolRow({ icon: Icon, verb, summary, chips, isRunning, children }: ToolRowProps) {
  return (
    <div className={joinClassNames('tool-row', isRunning && 'status-running')}>
      <button type="button" className="tool-row-header">
        <span className="in-margin">{isRunning ? <Spinner size={14} /> : <Icon />}</span>
        <span className="tool-row-verb">{verb}</span>
        <span className="tool-row-summary truncate">{summary}</span>
        {chips && <span className="tool-row-chips tabular">{chips}</span>}
      </button>
      {children && <pre className="tool-row-content">{children}</pre>}
    </div>
  );
}

/**
 * Returns two rows without a wrapper, so the caller has to supply the container, as the long
 * conversation does with its tool-rows element.
 */
export function Steps() {
  const { t } = useTranslator();
  return (
    <>
      <ToolRow
        icon={SearchIcon}
        verb={t('chat.toolSearched')}
        summary="parseDeparture"
        chips={t('chat.toolChipMatches', { count: 6 })}
      />
      <ToolRow
        icon={ReadIcon}
        verb={t('chat.toolRead')}
        summary="src/timetable/parse.ts"
        chips="1–84"
      />
    </>
  );
}

/**
 * Takes the code as one string and shows it in a pre without colouring; the language is just a
 * caption.
 */
export function CodeBlock({ language, children }: { language: string; children: string }) {
  const { t } = useTranslator();
  return (
    <figure className="code-block">
      <figcaption>
        {language}
        <button type="button" className="icon-btn" aria-label={t('chat.copy')}>
          <CopyIcon size={14} />
        </button>
      </figcaption>
      <pre>{children}</pre>
    </figure>
  );
}

/**
 * The chips are a fragment of an insertion and a deletion, so the numbers carry their meaning in
 * the markup as well as in the sign.
 */
export function EditedRow() {
  const { t } = useTranslator();
  return (
    <ToolRow
      icon={EditIcon}
      verb={t('chat.toolEdited')}
      summary="src/timetable/parse.ts"
      chips={
        <>
          <ins>+9</ins> <del>−4</del>
        </>
      }
    />
  );
}

/**
 * The output is a string in braces because JSX text would fold its line breaks into spaces; as a
 * string, both \n reach the pre of the row.
 */
export function TestRun() {
  const { t } = useTranslator();
  return (
    <ToolRow icon={RunIcon} verb={t('chat.toolRunning')} summary="npm test -- timetable" isRunning>
      {
        ' ✓ reads a departure in the harbour’s own time\n ✓ keeps 02:30 on the night the clocks change\n'
      }
    </ToolRow>
  );
}

export function PermissionCard() {
  // The translator's pieces keep the sentence whole for translation and still let part of it stand
  // out: a piece with a tag becomes strong, the others stay plain text. The text is the key, so
  // two tagged pieces in one sentence must not read the same. The countdown gets a fixed 96
  // seconds and does not run.
  const { t, pieces } = useTranslator();
  return (
    <section className="permission-card risk-medium" aria-label={t('permission.title')}>
      <header>
        <span className="in-margin">
          <ShieldIcon />
        </span>
        <h2>
          {pieces('permission.allowPrompt', { tool: 'Bash' }).map(({ text, tag }) =>
            tag ? <strong key={text}>{text}</strong> : text,
          )}
        </h2>
        <Badge tone="warning">{t('permission.risk.medium')}</Badge>
      </header>
      <pre>npm install --save-exact temporal-polyfill@0.3.0</pre>
      <p className="permission-meta">
        <span className="truncate">~/work/harbor-times</span>
        <span className="tabular">{t('permission.countdown', { seconds: 96 })}</span>
      </p>
      <footer>
        <Button variant="ghost">{t('permission.deny')}</Button>
        <Button>{t('permission.allowSession')}</Button>
        <Button variant="primary">{t('permission.allowOnce')}</Button>
      </footer>
    </section>
  );
}
