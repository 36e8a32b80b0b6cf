/*
 * Lists the sources of a market and lets the user remove one or add another. The list is drawn
 * from the `sources` prop, so a change shows once the caller passes a new one. A new source is
 * gathered in local state and handed to `onAdd`, whose answer decides whether the form is emptied
 * or shows why it was refused.
 */
import { type FormEvent, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  DeleteIcon,
  Dialog,
  DialogActions,
  FetchIcon,
  FieldError,
  Input,
  type Segment,
  SegmentedControl,
  TooltipButton,
} from '#renderer/kit';
import { legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';

/**
 * Name and address go through `legibleName` before they are drawn in the list.
 */
export interface ListedSource {
  id: string;
  name: string;
  url: string;
  /** In words: how it is asked. */
  kind?: string;
  /** It can't be removed. */
  isBuiltIn?: boolean;
}

export interface NewSource<Kind extends string> {
  /** The host of its address unless the user has named it. */
  name: string;
  url: string;
  kind: Kind;
}

/**
 * `Kind` ties the choices offered in `kinds` to the kind that `onAdd` receives, so a caller gets
 * back only values it has listed.
 */
export interface SourcesDialogProps<Kind extends string> {
  texts: Record<'title' | 'hint' | 'name' | 'url' | 'add' | 'remove', TextKey>;
  sources: readonly ListedSource[];
  /** Where there is only one kind, it is not asked for. */
  kinds: readonly [Segment<Kind>, ...Segment<Kind>[]];
  /** Answers why the source was refused. */
  onAdd(source: NewSource<Kind>): string | undefined;
  onRemove(id: string): void;
  onClose(): void;
}

/**
 * Takes what stands between the scheme and the next slash, with a port if there is one. An address
 * that doesn't start with http or https comes back whole, so the name is not left empty when there
 * is an address.
 */
const hostOf = (address: string) => /^https?:\/\/([^/]+)/i.exec(address)?.[1] ?? address;

/** Where a market looks for its entries. */
export function SourcesDialog<Kind extends string>(props: SourcesDialogProps<Kind>) {
  const { texts, sources, kinds, onAdd, onRemove, onClose } = props;
  const { t } = useTranslator();
  // The tuple type of `kinds` demands at least one, so the first can be read without a check. It
  // is also what gets sent when no choice is shown.
  const [typed, setTyped] = useState<NewSource<Kind>>({ name: '', url: '', kind: kinds[0].value });
  const [problem, setProblem] = useState<string>();

  // A refusal was about the earlier input, so any edit takes it away, together with the field's
  // invalid mark.
  const change = (part: Partial<NewSource<Kind>>) => {
    setTyped({ ...typed, ...part });
    setProblem(undefined);
  };
  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const url = typed.url.trim();
    // The trimmed address and the name come after the spread, so that they replace what was typed.
    // A name of blanks counts as none and gives way to the host.
    const refused = onAdd({ ...typed, url, name: typed.name.trim() || hostOf(url) });
    // After a refusal the typed values stay to be corrected. After success the name and address
    // are emptied but the kind is kept, for adding several of the same kind in a row.
    if (refused) setProblem(refused);
    else change({ name: '', url: '' });
  };
  return (
    <Dialog
      title={t(texts.title)}
      description={t(texts.hint)}
      className="sources-dialog"
      onClose={onClose}
    >
      <ul>
        {sources.map(({ id, name, url, kind, isBuiltIn }) => (
          <li key={id}>
            <span className="market-mark">
              <FetchIcon size={15} />
            </span>
            <bdi>{legibleName(name)}</bdi>
            {kind && <span>{kind}</span>}
            <code className="truncate">{legibleName(url)}</code>
            {!isBuiltIn && (
              <TooltipButton
                className="icon-btn"
                tooltip={t(texts.remove)}
                ariaLabel={t('common.labelled', { label: t(texts.remove), value: name })}
                onClick={() => onRemove(id)}
              >
                <DeleteIcon size={14} />
              </TooltipButton>
            )}
          </li>
        ))}
      </ul>
      <form onSubmit={add}>
        <Input
          aria-label={t(texts.name)}
          placeholder={t(texts.name)}
          value={typed.name}
          onChange={({ target }) => change({ name: target.value })}
        />
        <Input
          aria-label={t(texts.url)}
          placeholder={t(texts.url)}
          aria-invalid={problem !== undefined}
          aria-describedby={problem && 'sources-problem'}
          value={typed.url}
          onChange={({ target }) => change({ url: target.value })}
        />
        {problem && <FieldError id="sources-problem">{problem}</FieldError>}
        <DialogActions
          aside={
            kinds.length > 1 && (
              <SegmentedControl
                label={t(texts.title)}
                value={typed.kind}
                options={kinds}
                onChange={(kind) => change({ kind })}
              />
            )
          }
        >
          <Button type="submit" disabled={typed.url.trim() === ''}>
            {t(texts.add)}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
