import './request-card.css';
import type { ComponentProps } from 'react';
import { joinClassNames } from './elements.ts';
import { usePressGuard } from './press-guard.ts';

export interface RequestCardProps extends ComponentProps<'section'> {
  /** The name of the card, for screen readers. */
  label: string;
  /** The answer is on its way. */
  isBusy: boolean;
  /**
   * The request on the card: another value begins the moment anew in which nothing can be pressed.
   */
  shown: unknown;
}

/** A request that waits for the user's answer. Its header and footer are plain elements. */
export function RequestCard(props: RequestCardProps) {
  const { label, isBusy, shown, className, ...rest } = props;
  const guard = usePressGuard(shown);
  return (
    <section
      className={joinClassNames('request-card beyond-themes', className)}
      aria-label={label}
      aria-busy={isBusy || undefined}
      {...rest}
      {...guard}
    />
  );
}
