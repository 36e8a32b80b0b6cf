import { Component, createRef, type ReactNode } from 'react';

export interface SteadyRowsProps {
  /** Tells the first row from any other. */
  firstKey: string;
  /** The rows in view have moved by so many pixels. */
  onShift(distance: number): void;
  children: ReactNode;
}

/**
 * Tells how far rows move when others are put before them, or taken away. Only a class can measure
 * right before the page changes, and the user may be scrolling until then.
 */
export class SteadyRows extends Component<SteadyRowsProps> {
  readonly #end = createRef<HTMLDivElement>();

  override getSnapshotBeforeUpdate({ firstKey }: SteadyRowsProps): number | null {
    return firstKey === this.props.firstKey ? null : this.#height();
  }

  override componentDidUpdate(_props: unknown, _state: unknown, before: number | null) {
    if (before !== null) this.props.onShift(this.#height() - before);
  }

  #height(): number {
    const end = this.#end.current;
    const start = end?.parentElement?.getBoundingClientRect().top ?? 0;
    return end ? end.getBoundingClientRect().top - start : 0;
  }

  override render() {
    return (
      <>
        {this.props.children}
        <div ref={this.#end} className="thread-rows-end" />
      </>
    );
  }
}
