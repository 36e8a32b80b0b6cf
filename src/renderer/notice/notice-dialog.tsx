/*
 * Shows the service's announcement in a dialog and reports back once its text is on screen. The
 * state of the request comes in through the props alone; retrying and closing go back to the
 * parent. It is a default export because React's `lazy` needs one.
 */
import { useEffect } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, Notice, portalToOverlayRoot, Spinner } from '#renderer/kit';

export interface PlatformNoticeDialogProps {
  content: string | undefined;
  loading: boolean;
  failed: boolean;
  onRetry(): void;
  onClose(): void;
  /** The content is on screen. */
  onPresented(): void;
}

export default function PlatformNoticeDialog(props: PlatformNoticeDialogProps) {
  const { content, loading, failed, onClose, onPresented } = props;
  const { t } = useTranslator();
  // Runs after the text has been rendered. A reload passes through `loading`, so its end reports
  // again, and so does a new `onPresented`; the parent has to keep that function stable.
  useEffect(() => {
    if (content && !loading && !failed) onPresented();
  }, [content, loading, failed, onPresented]);
  return (
    <Dialog
      className="platform-notice-dialog no-drag"
      title={t('notice.title')}
      portal={portalToOverlayRoot}
      initialFocus="dialog"
      onClose={onClose}
    >
      <section aria-busy={loading}>
        <NoticeBody {...props} />
      </section>
    </Dialog>
  );
}

/**
 * Loading comes before failure and failure before content, so text from an earlier read stays
 * hidden during a reload and after a failed one.
 */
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
