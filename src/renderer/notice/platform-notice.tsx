/*
 * Puts the notice button and its neighbours into the title bar and reads the announcement as soon
 * as the button mounts. Each press reads it again and opens the lazily imported dialog, which gets
 * its text from `useNotice` and calls back when that text is visible, so that the service can be
 * told. Apart from this, the group of actions publishes its own width as a CSS property on the
 * root element.
 */
import './platform-notice.css';
import { Megaphone } from 'lucide-react';
import {
  lazy,
  type ReactNode,
  Suspense,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslator } from '#renderer/foundation';
import { scaledIcon, TooltipButton } from '#renderer/kit';

const NoticeIcon = scaledIcon(Megaphone);

const PlatformNoticeDialog = lazy(() => import('./notice-dialog.tsx'));

/** The announcements of the service, as the main process reads them. */
export interface PlatformNotices {
  read(): Promise<{ content: string }>;
  /** The user has seen the current announcement. */
  presented(): Promise<unknown>;
}

interface NoticeState {
  content?: string;
  loading: boolean;
  failed: boolean;
}

/** Only the latest request may change what is shown, and none after the button has gone. */
function useNotice(notices: PlatformNotices) {
  const [state, setState] = useState<NoticeState>({ loading: false, failed: false });
  const latest = useRef(0);
  const load = useCallback(async () => {
    latest.current += 1;
    const request = latest.current;
    // If request 1 is still out when request 2 begins, `latest` is 2 and the answer to 1 changes
    // nothing, whether it succeeds or fails.
    const change = (next: Partial<NoticeState>) => {
      if (request === latest.current) setState((last) => ({ ...last, ...next }));
    };
    change({ loading: true, failed: false });
    try {
      const { content } = await notices.read();
      change({ content, loading: false });
    } catch {
      change({ failed: true, loading: false });
    }
  }, [notices]);
  useEffect(() => {
    void load();
    return () => {
      // Makes a pending answer outdated when the button unmounts or `notices` is replaced.
      latest.current += 1;
    };
  }, [load]);
  return { ...state, load };
}

function PlatformNoticeButton({ notices }: { notices: PlatformNotices }) {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const { content, loading, failed, load } = useNotice(notices);
  // The dialog's effect depends on this function, so without `useCallback` every render of the
  // button could acknowledge again. A failure is only logged and doesn't disturb the reader.
  const acknowledge = useCallback(() => {
    notices.presented().catch((error) => {
      console.error('Platform notice presentation acknowledgment failed', error);
    });
  }, [notices]);
  return (
    <>
      <TooltipButton
        className="icon-btn platform-notice-button no-drag"
        tooltip={t('notice.entry')}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(true);
          // `load` sets `loading` before its first await, in the same batch as `setOpen`. The
          // dialog therefore opens in its loading state, and older text is neither shown nor
          // acknowledged.
          void load();
        }}
      >
        <NoticeIcon />
      </TooltipButton>
      <Suspense>
        {isOpen && (
          <PlatformNoticeDialog
            content={content}
            loading={loading}
            failed={failed}
            onRetry={load}
            onClose={() => setOpen(false)}
            onPresented={acknowledge}
          />
        )}
      </Suspense>
    </>
  );
}

const WIDTH_PROPERTY = '--ds-work-panel-toggle-width';

/** The actions at the right of the title bar. The bar beside them keeps their width free. */
export function PlatformChromeActions(props: { notices: PlatformNotices; children?: ReactNode }) {
  const group = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the width is already set in the first
  // frame.
  useLayoutEffect(() => {
    const element = group.current;
    if (!element) return;
    const { style } = document.documentElement;
    const before = style.getPropertyValue(WIDTH_PROPERTY);
    const publish = () => {
      const { width } = element.getBoundingClientRect();
      // Rounded up, so that the reserved space is not narrower than the group: 71.2 becomes 72px.
      style.setProperty(WIDTH_PROPERTY, `${Math.ceil(width)}px`);
    };
    publish();
    const sizes = new ResizeObserver(publish);
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      if (before) style.setProperty(WIDTH_PROPERTY, before);
      else style.removeProperty(WIDTH_PROPERTY);
    };
  }, []);
  return (
    <div ref={group} className="platform-chrome-actions no-drag">
      <PlatformNoticeButton notices={props.notices} />
      {props.children}
    </div>
  );
}
