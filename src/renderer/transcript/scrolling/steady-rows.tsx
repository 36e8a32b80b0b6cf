import { Component, createRef, type ReactNode } from 'react';

export interface SteadyRowsProps {
  /** Tells the first row from any other. */
  firstKey: string;
  /** The rows in view have moved by so many pixels. */
  onShift(distance: number): void;
  children: ReactNode;
}

interface Snapshot {
  first: Element | null;
  height: number;
}

/**
 * Tells how far rows move when others are put before them, or taken away. Only a class can measure
 * right before the page changes, and the user may be scrolling until then.
 */
export class SteadyRows extends Component<SteadyRowsProps> {
  readonly #start = createRef<HTMLDivElement>();
  readonly #end = createRef<HTMLDivElement>();

  override getSnapshotBeforeUpdate({ firstKey }: SteadyRowsProps): Snapshot | null {
    if (firstKey === this.props.firstKey) return null;
    return { first: this.#start.current?.nextElementSibling ?? null, height: this.#height() };
  }

  override componentDidUpdate(_props: unknown, _state: unknown, before: Snapshot | null) {
    if (!before) return;
    this.#measureNew(before.first);
    this.props.onShift(this.#height() - before.height);
  }

  /**
   * What is out of sight is not laid out, and its size is guessed until it was. So each row is laid
   * out once when it comes: then it has its height, and moves nothing when somebody gets there.
   */
  #measureNew(first: Element | null): void {
    const added: Element[] = [];
    let row = this.#start.current?.nextElementSibling;
    while (row && row !== first && row !== this.#end.current) {
      added.push(row);
      row = row.nextElementSibling;
    }
    for (const one of added) one.classList.add('is-new');
    const rest = () => {
      for (const one of added) one.classList.remove('is-new');
    };
    requestAnimationFrame(() => requestAnimationFrame(rest));
  }

  #height(): number {
    const { current: end } = this.#end;
    const start = end?.parentElement?.getBoundingClientRect().top ?? 0;
    return end ? end.getBoundingClientRect().top - start : 0;
  }

  override render() {
    return (
      <>
        <div ref={this.#start} className="thread-rows-start" />
        {this.props.children}
        <div ref={this.#end} className="thread-rows-end" />
      </>
    );
  }
}
