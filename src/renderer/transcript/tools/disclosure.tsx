import './disclosure.css';
import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { pageSelection, TooltipButton } from '#renderer/kit';
import { useDisclosureAnchorNotifier } from '../scrolling/disclosure-anchor.ts';

/** The user's choice for a row. */
export interface DisclosureChoice {
  open: boolean;
  /** The search that has opened the row last; each opens it once. */
  revealRequest?: string | undefined;
}

/**
 * Which rows of a transcript the user has opened or closed. It outlives the rows: one that is drawn
 * anew, or under another parent, finds its choice by its key.
 */
export class DisclosureChoiceStore {
  readonly #choices = new Map<string, DisclosureChoice>();
  readonly #listeners = new Map<string, Set<() => void>>();

  get(key: string): DisclosureChoice | undefined {
    return this.#choices.get(key);
  }

  set(key: string, choice: DisclosureChoice): void {
    const { open, revealRequest } = this.#choices.get(key) ?? {};
    if (open === choice.open && revealRequest === choice.revealRequest) return;
    this.#choices.set(key, choice);
    for (const listener of [...(this.#listeners.get(key) ?? [])]) listener();
  }

  subscribe(key: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) this.#listeners.delete(key);
    };
  }
}

const ChoicesContext = createContext<DisclosureChoiceStore | undefined>(undefined);

/** Keeps the choices of all rows in it, for as long as it is there. */
export function DisclosureStateProvider({ children }: { children: ReactNode }) {
  const [store] = useState(() => new DisclosureChoiceStore());
  return <ChoicesContext value={store}>{children}</ChoicesContext>;
}

/** The row around a row. */
interface ParentRow {
  /** Keeps it as it is, whatever its own rule says from now on. */
  claim(): void;
  visible: boolean;
}

const ParentRowContext = createContext<ParentRow>({ claim() {}, visible: true });

/** Names a row by its kind and the ids that tell it from others. */
export const disclosureKey = (kind: string, ...ids: string[]): string =>
  JSON.stringify([kind, ...ids]);

export interface DisclosureState {
  open: boolean;
  toggle(): void;
  collapse(): void;
  /** The user is at work in the row: from now on it stays as it is until they change it. */
  claim(): void;
  /** Belongs to the button that opens the row, `bodyRef` to what it opens. */
  titleRef: RefObject<HTMLButtonElement | null>;
  bodyRef: RefObject<HTMLDivElement | null>;
  /** Whether the rows around are open. */
  parentVisible: boolean;
  /** Handlers for the element of `bodyRef`. */
  bodyEvents: { onPointerDownCapture(): void; onFocusCapture(): void };
}

/** Whether the user types, or has selected something, in an element. */
function isInUse(element: HTMLElement | null): boolean {
  if (!element) return false;
  if (element.contains(document.activeElement)) return true;
  const selection = pageSelection();
  if (!selection) return false;
  return element.contains(selection.anchorNode) || element.contains(selection.focusNode);
}

/**
 * Whether a row is open. `defaultOpen` is the row's own rule, and holds until the user takes a hand.
 * A new `revealRequest` opens it once. Without a key, a row that is drawn anew begins anew.
 */
export function useDisclosure(
  defaultOpen: boolean,
  revealRequest?: string,
  key?: string,
): DisclosureState {
  const [own] = useState(() => new DisclosureChoiceStore());
  const store = useContext(ChoicesContext) ?? own;
  const ownKey = useId();
  const id = key ?? ownKey;
  const { claim: claimParent, visible: parentVisible } = useContext(ParentRowContext);
  const notifyAnchor = useDisclosureAnchorNotifier();
  const titleRef = useRef<HTMLButtonElement>(null);
  const bodyRef = useRef<HTMLDivElement>(null);

  const choice = useSyncExternalStore(
    useCallback((listener) => store.subscribe(id, listener), [store, id]),
    () => store.get(id),
  );
  const isRevealed = revealRequest !== undefined && revealRequest !== choice?.revealRequest;
  const isRuledOpen = isRevealed || (choice?.open ?? defaultOpen);
  const wasOpen = useRef(false);
  // Looked at before the body goes: with it, focus and selection would be gone as well.
  const isKeptOpen = !isRuledOpen && !choice && wasOpen.current && isInUse(bodyRef.current);
  const open = isRuledOpen || isKeptOpen;

  useLayoutEffect(() => {
    wasOpen.current = open;
    if (!isRevealed && !isKeptOpen) return;
    store.set(id, { open: true, revealRequest: revealRequest ?? store.get(id)?.revealRequest });
    claimParent();
  }, [open, isRevealed, isKeptOpen, store, id, revealRequest, claimParent]);

  const actions = useMemo(() => {
    const claim = () => {
      if (!store.get(id)) store.set(id, { open: wasOpen.current });
      claimParent();
    };
    const change = (isOpen: boolean) => {
      claim();
      const title = titleRef.current;
      if (title) notifyAnchor?.(title);
      const hasFocus = bodyRef.current?.contains(document.activeElement);
      if (!isOpen && hasFocus) title?.focus({ preventScroll: true });
      store.set(id, { ...store.get(id), open: isOpen });
    };
    return {
      claim,
      toggle: () => change(!wasOpen.current),
      collapse: () => change(false),
      bodyEvents: { onPointerDownCapture: claim, onFocusCapture: claim },
    };
  }, [store, id, claimParent, notifyAnchor]);

  return { open, parentVisible, titleRef, bodyRef, ...actions };
}

interface DisclosureVisibilityScopeProps {
  disclosure: DisclosureState;
  /** Opens the row for another reason than its disclosure. */
  open?: boolean;
  children: ReactNode;
}

/** Around the body of a row, for the rows in it. */
export function DisclosureVisibilityScope(props: DisclosureVisibilityScopeProps) {
  const { disclosure, open = disclosure.open, children } = props;
  const { claim, parentVisible } = disclosure;
  const visible = parentVisible && open;
  const row = useMemo(() => ({ claim, visible }), [claim, visible]);
  return <ParentRowContext value={row}>{children}</ParentRowContext>;
}

/** The rule beside an open body, which closes it. The header does that for the keyboard. */
export function CollapseRail({ label, onCollapse }: { label: string; onCollapse(): void }) {
  return (
    <TooltipButton
      className="disclosure-collapse-rail"
      tooltip={label}
      tabIndex={-1}
      onClick={onCollapse}
    />
  );
}
