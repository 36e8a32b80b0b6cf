import './request-card.css';
import type { ComponentProps } from 'react';
import { joinClassNames } from './elements.ts';
import { usePressGuard } from './press-guard.ts';

export interface RequestCardProps extends ComponentProps<'section'> {
  /** What it is, for screen readers. */
  label: string;
  /** The answer is on its way. */
  isBusy: boolean;
  /** What is asked: another value begins the moment anew in which nothing can be pressed. */
  shown: unknown;
}

/** A request that waits for the user's answer. Its header and footer are plain elements. */
export function RequestCard(props: RequestCardProps) {
  const { label, isBusy, shown, className, ...rest } = props;
  const guard = usePressGuard(shown);
  return (
    <section
      className={joinClassNames('request-card', className)}
      aria-label={label}
      aria-busy={isBusy || undefined}
      {...rest}
      {...guard}
    />
  );
}
