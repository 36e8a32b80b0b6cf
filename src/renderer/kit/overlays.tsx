import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
} from 'react';
import { createPortal } from 'react-dom';
import { isPluginThemeShown } from '#renderer/theme';

const OVERLAY_ROOT_ID = 'wexa-desktop-overlays';

const OverlayVisibility = createContext(true);

/** While `visible` is false, the menus, popovers and dialogs below are taken out of the page. */
export function OverlayVisibilityProvider(props: { visible: boolean; children: ReactNode }) {
  return <OverlayVisibility value={props.visible}>{props.children}</OverlayVisibility>;
}

function Portal({ into, children }: { into: () => Element; children: ReactNode }) {
  return useContext(OverlayVisibility) ? createPortal(children, into()) : null;
}

/** One element beside the body, for what must outlive or cover everything in it. */
function overlayRoot(): Element {
  const present = document.getElementById(OVERLAY_ROOT_ID);
  if (present) return present;
  const root = document.createElement('div');
  root.id = OVERLAY_ROOT_ID;
  document.documentElement.append(root);
  return root;
}

const hasDocument = () => typeof document !== 'undefined';

export function portalToBody(children: ReactNode): ReactNode {
  return hasDocument() ? <Portal into={() => document.body}>{children}</Portal> : children;
}

/**
 * Puts what floats beside an element into the page. Under a plugin's theme, it becomes part of the
 * question that the element belongs to: the theme must not reach it there, and it must not hide the
 * question from `watchSight`.
 */
export function portalBeside(anchor: Element | null, children: ReactNode): ReactNode {
  const question = isPluginThemeShown() && anchor?.closest('.beyond-themes');
  return question ? <Portal into={() => question}>{children}</Portal> : portalToBody(children);
}

export function portalToOverlayRoot(children: ReactNode): ReactNode {
  return hasDocument() ? <Portal into={overlayRoot}>{children}</Portal> : children;
}

/** Counts the components that are on screen, and tells whether there is any. */
function createPresence() {
  const listeners = new Set<() => void>();
  let count = 0;
  const change = (by: number) => {
    count += by;
    for (const listener of [...listeners]) listener();
  };
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  return {
    usePresence: () =>
      useLayoutEffect(() => {
        change(1);
        return () => change(-1);
      }, []),
    useAny: () => useSyncExternalStore(subscribe, () => count > 0),
  };
}

const overlays = createPresence();
const modals = createPresence();

/** Counts the calling component as an overlay, under which native views have to make way. */
export const useOverlayPresence = overlays.usePresence;
export const useAnyOverlayOpen = overlays.useAny;

const closeOpenMenus = new Set<() => void>();
const PopupContent = createContext(false);

/** Marks what a popup shows: a dialog that is opened from there belongs to the popup. */
export function PopupContentProvider({ children }: { children: ReactNode }) {
  return <PopupContent value={true}>{children}</PopupContent>;
}

/**
 * Closes a menu or popup when a dialog opens that is not its own, as a shortcut can do: it would lie
 * above the dialog.
 */
export function useCloseForModal(onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const closeMenu = () => close();
    closeOpenMenus.add(closeMenu);
    return () => {
      closeOpenMenus.delete(closeMenu);
    };
  }, []);
}

/** Counts the calling component as a modal dialog, for which open menus make way. */
export function useModalPresence(): void {
  const belongsToPopup = useContext(PopupContent);
  modals.usePresence();
  useLayoutEffect(() => {
    if (belongsToPopup) return;
    for (const close of [...closeOpenMenus]) close();
  }, [belongsToPopup]);
}
export const useAnyModalOpen = modals.useAny;

const escapeHandlers: (() => void)[] = [];

function handleEscape(event: KeyboardEvent) {
  const handler = escapeHandlers.at(-1);
  // The browser closes the open list of a field by itself.
  if (event.target instanceof HTMLOptionElement) return;
  if (event.key !== 'Escape' || event.isComposing || !handler) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  handler();
}

/**
 * Escape goes to what was opened last, and to nothing else. Answers a test whether that is the caller:
 * a press beside it closes it only then.
 */
export function useEscape(active: boolean, onEscape: () => void): () => boolean {
  const takeEscape = useEffectEvent(onEscape);
  const own = useRef<() => void>(undefined);
  useEffect(() => {
    if (!active) return;
    const handler = () => takeEscape();
    if (escapeHandlers.length === 0) window.addEventListener('keydown', handleEscape, true);
    escapeHandlers.push(handler);
    own.current = handler;
    return () => {
      escapeHandlers.splice(escapeHandlers.lastIndexOf(handler), 1);
      if (escapeHandlers.length === 0) window.removeEventListener('keydown', handleEscape, true);
    };
  }, [active]);
  return () => own.current !== undefined && escapeHandlers.at(-1) === own.current;
}
