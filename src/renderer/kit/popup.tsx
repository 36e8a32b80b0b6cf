import './popup.css';
import {
  type KeyboardEvent,
  type KeyboardEventHandler,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { fadeAway } from './fade-away.ts';
import { useFloating } from './floating.ts';
import {
  PopupContentProvider,
  portalBeside,
  useCloseForModal,
  useEscape,
  useOverlayPresence,
} from './overlays.tsx';
import { type AnchoredPopup, anchoredPosition, type PopupPosition } from './popup-position.ts';
import { keepTabInside } from './tab-stops.ts';
import { writeOn } from './typed-name.ts';

export interface ListboxPopupProps extends Partial<Pick<AnchoredPopup, 'align' | 'side'>> {
  open: boolean;
  /** A press outside, Escape, or the anchor has left the window. */
  onClose(): void;
  /** Draws the trigger, which has to take the reference: the popup stands beside it. */
  trigger?: (ref: RefObject<HTMLButtonElement | null>) => ReactNode;
  /** Stands in for the trigger as what the popup is placed by. */
  anchorRef?: RefObject<HTMLElement | null>;
  children: ReactNode;
  menuClassName?: string;
  /** The accessible name of the popup. */
  label: string;
  /** The element id of the popup, for `aria-controls`. */
  id?: string;
  role?: 'listbox' | 'menu' | 'dialog';
  className?: string;
  matchAnchorWidth?: boolean;
  /** The part of the window, as a selector, whose sides the popup keeps to. */
  within?: string;
  initialFocus?: 'selected' | 'input' | 'none';
  /** Hears keys before the popup does. Tab goes round in a dialog, and closes a menu or list. */
  onMenuKeyDown?: KeyboardEventHandler<HTMLDivElement>;
  restoreFocus?: boolean;
}

const INITIAL_FOCUS = {
  input: ['input:not(:disabled)'],
  selected: [
    ':is([aria-selected="true"], [aria-checked="true"], [aria-pressed="true"]):not(:disabled)',
    'button:not(:disabled)',
  ],
  none: [],
};

/** A list or menu that stands beside what opened it, inside the window. */
export function ListboxPopup(props: ListboxPopupProps) {
  const { open, trigger, className, restoreFocus = true } = props;
  const ownTrigger = useRef<HTMLButtonElement>(null);
  const anchor = props.anchorRef ?? ownTrigger;

  /** Has kept the keyboard when a press on the trigger left it there, as in the composer. */
  const writtenIn = useRef<HTMLElement>(undefined);
  const wasOpen = useRef(false);
  useEffect(() => {
    if (wasOpen.current && !open) {
      if (restoreFocus) (writtenIn.current ?? anchor.current)?.focus();
      writtenIn.current = undefined;
    }
    wasOpen.current = open;
  }, [open, restoreFocus, anchor]);

  // React passes events in a popup on to the component that opened it, wherever both are in the
  // page: so this hears of every press in the trigger, the popup, and all that the popup has
  // opened.
  const pressInside = useRef<Event>(undefined);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to what is pressed in it
    <span
      className={joinClassNames('popup-wrapper', className)}
      onMouseDown={({ nativeEvent }) => {
        pressInside.current = nativeEvent;
        const { activeElement } = document;
        const isLeftThere =
          !open && nativeEvent.defaultPrevented && activeElement !== document.body;
        if (isLeftThere) writtenIn.current = activeElement as HTMLElement;
      }}
    >
      {trigger?.(ownTrigger)}
      {open &&
        portalBeside(
          anchor.current,
          <OpenPopup {...props} pressInside={pressInside} writtenIn={writtenIn} anchor={anchor} />,
        )}
    </span>
  );
}

interface OpenPopupProps extends ListboxPopupProps {
  /** The last press in the popup, or in what belongs to it. */
  pressInside: RefObject<Event | undefined>;
  /** The field that goes on when the popup closes. */
  writtenIn: RefObject<HTMLElement | undefined>;
  anchor: RefObject<HTMLElement | null>;
}

function OpenPopup(props: OpenPopupProps) {
  const { anchor, pressInside, initialFocus = 'selected', role = 'listbox' } = props;
  const popup = useRef<HTMLDivElement>(null);
  const position = usePopupPosition(popup, props);
  const isPlaced = position !== undefined;

  useOverlayPresence();
  useFloating(popup);
  useEscape(true, props.onClose);
  useCloseForModal(props.onClose);

  const closeOutside = useEffectEvent((event: MouseEvent) => {
    const isAnchor = anchor.current?.contains(event.target as Node);
    if (event !== pressInside.current && !isAnchor) props.onClose();
  });
  // A press into a page within the page is not heard here. What is read or filled in stays open
  // while the user is in another window.
  const closeBehind = useEffectEvent(() => {
    if (role !== 'dialog' || document.activeElement instanceof HTMLIFrameElement) props.onClose();
  });
  // Fast hands write on before the popup has the keyboard. The rest of their words belongs there, too.
  const closeForWriter = useEffectEvent(({ target }: Event) => {
    if (target === props.writtenIn.current) props.onClose();
  });
  useEffect(() => {
    // The last to hear of a press: by then it is known whose it was.
    const listener = (event: MouseEvent) => closeOutside(event);
    const leave = () => closeBehind();
    const give = (event: Event) => closeForWriter(event);
    document.addEventListener('mousedown', listener);
    document.addEventListener('input', give);
    window.addEventListener('blur', leave);
    return () => {
      document.removeEventListener('mousedown', listener);
      document.removeEventListener('input', give);
      window.removeEventListener('blur', leave);
    };
  }, []);
  useLayoutEffect(() => {
    const element = popup.current;
    return () => {
      if (element) fadeAway(element);
    };
  }, []);

  useEffect(() => {
    if (!isPlaced) return;
    const frame = requestAnimationFrame(() => {
      if (popup.current?.contains(document.activeElement)) return;
      for (const selector of INITIAL_FOCUS[initialFocus]) {
        const element = popup.current?.querySelector<HTMLElement>(selector);
        if (element) return element.focus();
      }
      // A popup whose content is still loading, or has no button, takes the focus itself.
      if (initialFocus !== 'none') popup.current?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, [isPlaced, initialFocus]);

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    // Keys pressed in a list or dialog that the popup has opened are not for it.
    if (!event.currentTarget.contains(event.target as Node)) return;
    props.onMenuKeyDown?.(event);
    if (role === 'dialog') keepTabInside(event);
    else if (event.key === 'Tab' && !event.defaultPrevented) {
      event.preventDefault();
      props.onClose();
    } else if (writeOn(event, props.writtenIn.current)) props.onClose();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the type allows roles of popups only
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: and each of them takes a name
    <div
      ref={popup}
      id={props.id}
      role={role}
      aria-label={props.label}
      className={joinClassNames('popup', props.menuClassName, isPlaced && 'is-open')}
      style={position}
      tabIndex={-1}
      onKeyDown={handleKey}
    >
      <PopupContentProvider>{props.children}</PopupContentProvider>
    </div>
  );
}

/** Follows the anchor. Nothing until the popup has been measured, so that it never jumps. */
function usePopupPosition(popup: RefObject<HTMLElement | null>, props: OpenPopupProps) {
  const { anchor, align = 'start', side = 'bottom', matchAnchorWidth = false, within } = props;
  const [position, setPosition] = useState<PopupPosition & { transformOrigin: string }>();

  const place = useEffectEvent(() => {
    if (!anchor.current || !popup.current) return;
    const stand = anchor.current.getBoundingClientRect();
    const next = anchoredPosition({
      anchor: stand,
      popup: { width: popup.current.offsetWidth, height: popup.current.offsetHeight },
      viewport: { width: window.innerWidth, height: window.innerHeight },
      align,
      side,
      matchAnchorWidth,
      sides: within ? anchor.current.closest(within)?.getBoundingClientRect() : undefined,
    });
    if (!next) return props.onClose();
    const isSame =
      position?.left === next.left && position.top === next.top && position.width === next.width;
    if (isSame) return;
    // The popup grows out of the element that opened it.
    const middle = stand.left + stand.width / 2 - next.left;
    const edge = next.top < stand.top ? '100%' : '0';
    setPosition({ ...next, transformOrigin: `${middle}px ${edge}` });
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: other content has another size
  useEffect(() => {
    const frame = requestAnimationFrame(() => place());
    return () => cancelAnimationFrame(frame);
  }, [props.children]);

  useEffect(() => {
    const follow = () => place();
    const followScroll = ({ target }: Event) => {
      if (!popup.current?.contains(target as Node)) place();
    };
    const sizes = new ResizeObserver(follow);
    const pane = within && anchor.current?.closest(within);
    for (const element of [popup.current, anchor.current, pane]) {
      if (element) sizes.observe(element);
    }
    window.addEventListener('resize', follow);
    document.addEventListener('scroll', followScroll, { capture: true, passive: true });
    return () => {
      sizes.disconnect();
      window.removeEventListener('resize', follow);
      document.removeEventListener('scroll', followScroll, { capture: true });
    };
  }, [popup, anchor, within]);

  return position;
}
