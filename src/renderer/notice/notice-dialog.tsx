import { useEffect, useLayoutEffect, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Notice, portalToOverlayRoot, Spinner, useOverlayPresence } from '#renderer/kit';

export interface PlatformNoticeDialogProps {
  content: string | undefined;
  loading: boolean;
  failed: boolean;
  onRetry(): void;
  onClose(): void;
  /** The content is on screen. */
  onPresented(): void;
}

export function PlatformNoticeDialog(props: PlatformNoticeDialogProps) {
  return portalToOverlayRoot(<OpenNoticeDialog {...props} />);
}

function OpenNoticeDialog(props: PlatformNoticeDialogProps) {
  const { content, loading, failed, onClose, onPresented } = props;
  const { t } = useTranslator();
  const dialog = useRef<HTMLDialogElement>(null);

  useOverlayPresence();
  useLayoutEffect(() => {
    const element = dialog.current;
    const focusedBefore = document.activeElement;
    element?.showModal();
    return () => {
      element?.close();
      if (focusedBefore instanceof HTMLElement && focusedBefore.isConnected) focusedBefore.focus();
    };
  }, []);

  useEffect(() => {
    if (content && !loading && !failed) onPresented();
  }, [content, loading, failed, onPresented]);

  return (
    <dialog
      ref={dialog}
      className="platform-notice-dialog no-drag"
      aria-label={t('notice.title')}
      onCancel={(event) => {
        event.preventDefault();
        onClose();
      }}
      // The browser closes it by itself when Escape is pressed again and again.
      onClose={onClose}
    >
      <header>
        <h2>{t('notice.title')}</h2>
        <Button variant="ghost" size="sm" onClick={onClose}>
          {t('notice.close')}
        </Button>
      </header>
      <section aria-busy={loading}>
        <NoticeBody {...props} />
      </section>
    </dialog>
  );
}

function NoticeBody({ content, loading, failed, onRetry }: PlatformNoticeDialogProps) {
  const { t } = useTranslator();
  if (loading) {
    return (
      <p role="status" className="platform-notice-loading">
        <Spinner size={14} />
        {t('notice.loading')}
      </p>
    );
  }
  if (failed) {
    return (
      <Notice
        tone="error"
        title={t('notice.failed')}
        actions={
          <Button size="sm" onClick={onRetry}>
            {t('notice.retry')}
          </Button>
        }
      />
    );
  }
  return <div className="platform-notice-content">{content || t('notice.empty')}</div>;
}
