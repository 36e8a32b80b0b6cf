/*
 * Draws a numbered list whose rows can be moved by one place or taken out. It keeps no state: each
 * press hands a new array to `onChange`, and the rows change only once the caller passes that
 * array back as `names`.
 */
import { TooltipButton } from './button.tsx';
import { CloseIcon, DownIcon, UpIcon } from './named-icons.ts';

export interface OrderedNamesProps {
  /** The names, each once. */
  names: readonly string[];
  onChange(names: string[]): void;
  /** The labels of a name's buttons. */
  textOf: Record<'up' | 'down' | 'remove', (name: string) => string>;
  disabled?: boolean;
  className?: string;
}

/** A list of names that are tried one after the other: to be moved, and taken out. */
export function OrderedNames(props: OrderedNamesProps) {
  const { names, onChange, textOf, disabled = false, className } = props;
  // Both places are read before either is written, and `with` copies, so `names` stays untouched.
  // For a, b, c, `swap(1, 0)` goes through a, a, c to b, a, c. The buttons at the ends are
  // disabled because `with` takes -1 for the last place and throws at `names.length`.
  const swap = (at: number, other: number) => {
    const [name = '', neighbour = ''] = [names[at], names[other]];
    onChange(names.with(at, neighbour).with(other, name));
  };
  // The name is the key and what removal compares, so two alike would clash as rows and go
  // together.
  return (
    <ol className={className}>
      {names.map((name, at) => (
        <li key={name}>
          <span className="tabular">{at + 1}.</span>
          <span className="truncate">{name}</span>
          <TooltipButton
            className="icon-btn"
            tooltip={textOf.up(name)}
            disabled={disabled || at === 0}
            onClick={() => swap(at, at - 1)}
          >
            <UpIcon size={14} />
          </TooltipButton>
          <TooltipButton
            className="icon-btn"
            tooltip={textOf.down(name)}
            disabled={disabled || at === names.length - 1}
            onClick={() => swap(at, at + 1)}
          >
            <DownIcon size={14} />
          </TooltipButton>
          <TooltipButton
            className="icon-btn"
            tooltip={textOf.remove(name)}
            disabled={disabled}
            onClick={() => onChange(names.filter((other) => other !== name))}
          >
            <CloseIcon size={14} />
          </TooltipButton>
        </li>
      ))}
    </ol>
  );
}
