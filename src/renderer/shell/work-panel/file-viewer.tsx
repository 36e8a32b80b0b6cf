/*
 * Shows one file in the work panel, in the form that suits it: picture, video, code, rendered
 * Markdown or a note saying why not. FileViewer draws the bar and lets usePreview read the file;
 * Content then picks the view by the kind of the preview and by the path. The identity of the file
 * object carries meaning: a new object is read anew, even with an equal path.
 */
import { useEffect, useMemo, useState } from 'react';
import { parentFolderPath, showErrorToast } from '#renderer/commands';
import { api, formatBytes, useTranslator, windowBridge } from '#renderer/foundation';
import {
  Button,
  ChevronLeftIcon,
  CodeSheet,
  languageForPath,
  OpenFolderIcon,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { DiskVideo, isVideoReference, Markdown } from '#renderer/transcript';
import type { FilePreview } from '#shared/ipc';
import { FilePathBar } from './file-path-bar.tsx';
import { useDiskMoment } from './use-disk-moment.ts';
import { WorkTabEmptyState } from './work-tab-empty-state.tsx';

const FILE_VIEWER_MAX_LINES = 5000;

/** A file to show. Another object is another wish, also for the same file. */
export interface ShownFile {
  path: string;
  mimeType?: string | undefined;
}

const isMarkdownPath = (path: string) => /\.(?:md|markdown)$/i.test(path);
/**
 * An attachment named by 64 hex digits has no extension to go by, so there the MIME type has to
 * say that it is a video.
 */
const isVideoPreviewPath = ({ path, mimeType }: ShownFile) =>
  isVideoReference(path) ||
  (/(?:^|[\\/])attachments[\\/][\da-f]{64}$/i.test(path) && /^video\/mp4$/i.test(mimeType ?? ''));

/** The preview of a file; nothing while it is read for the first time. */
function usePreview(file: ShownFile): FilePreview | 'failed' | undefined {
  // The answer is kept with the file it belongs to, so that the preview of an earlier file is not
  // drawn under the path of the next one.
  const [answer, setAnswer] = useState<{ file: ShownFile; preview: FilePreview | 'failed' }>();
  const moment = useDiskMoment();
  // biome-ignore lint/correctness/useExhaustiveDependencies: at another moment, the file may be another
  useEffect(() => {
    // Set by the cleanup, so that a slow read of an earlier file or moment cannot overwrite a
    // later answer.
    let isOver = false;
    const { path, mimeType } = file;
    api
      .fsRead(path, mimeType)
      .catch(() => 'failed' as const)
      .then((preview) => isOver || setAnswer({ file, preview }));
    return () => {
      isOver = true;
    };
  }, [file, moment]);
  // Compares objects, not paths. When only the moment changes, the file is still the same object
  // and its old preview stays until the new one arrives, without a flash of the loading text.
  return answer?.file === file ? answer.preview : undefined;
}

function CodeView({ path, content }: { path: string; content: string }) {
  // A text of 5000 lines is shown whole; of 5001 lines, the last is left out and the ellipsis
  // stands in its place. The cut is remembered, so other renders do not split the text again.
  const [code, isCut] = useMemo(() => {
    const lines = content.split('\n');
    return [lines.slice(0, FILE_VIEWER_MAX_LINES).join('\n'), lines.length > FILE_VIEWER_MAX_LINES];
  }, [content]);
  return (
    <div className="file-viewer-code" data-scroll-owner="">
      <CodeSheet code={code} language={languageForPath(path)} firstLine={1} />
      {isCut && <p>…</p>}
    </div>
  );
}

function OpenOutside({ path, mimeType }: ShownFile) {
  const { t } = useTranslator();
  const open = () =>
    api.fsOpen(path, mimeType).catch(() => {
      useAppStore.getState().showToast(t('panel.files.openFailed'), { variant: 'error' });
    });
  return <Button onClick={open}>{t('chat.openFile')}</Button>;
}

/** A picture, unless it turns out to be something else under a picture's name. */
function Picture({ address, path }: { address: string | undefined; path: string }) {
  const { t } = useTranslator();
  const [isTorn, setTorn] = useState(false);
  if (isTorn) return <WorkTabEmptyState title={t('chat.imagePreview.error')} />;
  return (
    <div className="file-viewer-image" data-scroll-owner="">
      <img src={address} alt={path} onError={() => setTorn(true)} />
    </div>
  );
}

function Content({ file, preview }: { file: ShownFile; preview: FilePreview }) {
  const { t } = useTranslator();
  const { path } = file;
  const { kind, content = '', dataUrl } = preview;
  // The key makes a new Picture when the data changes. Without it, one failed image would leave
  // isTorn set for the next.
  if (kind === 'image') return <Picture key={dataUrl} address={dataUrl} path={path} />;
  // Must come before the notes on size and binary content: the video is given by its path and
  // needs no content from the preview. A file whose kind is text stays text, whatever its name.
  if (kind !== 'text' && isVideoPreviewPath(file)) {
    return (
      <div className="file-viewer-video" data-scroll-owner="">
        <DiskVideo path={path} />
        <OpenOutside {...file} />
      </div>
    );
  }
  if (kind !== 'text') {
    const titleKey = kind === 'tooLarge' ? 'panel.files.tooLarge' : 'panel.files.binary';
    return <WorkTabEmptyState title={t(titleKey)} />;
  }
  if (!isMarkdownPath(path)) return <CodeView path={path} content={content} />;
  return (
    <div className="work-panel-document" data-scroll-owner="">
      <Markdown source={content} baseDir={parentFolderPath(path)} />
    </div>
  );
}

const revealKey =
  windowBridge()?.platform === 'darwin' ? 'panel.files.reveal' : 'chat.revealFileInFolder';

/** One file, to be read. */
export function FileViewer({ file, onBack }: { file: ShownFile; onBack(): void }) {
  const { t } = useTranslator();
  // Either undefined, 'failed' or an object. The string is truthy too, so what needs the preview's
  // fields checks for an object first.
  const preview = usePreview(file);
  return (
    <>
      <FilePathBar path={file.path}>
        <TooltipButton
          className="icon-btn file-viewer-back"
          tooltip={t('panel.files.back')}
          onClick={onBack}
        >
          <ChevronLeftIcon size={14} />
        </TooltipButton>
        {typeof preview === 'object' && (
          <span className="file-viewer-size tabular">{formatBytes(preview.size)}</span>
        )}
        <TooltipButton
          className="icon-btn"
          tooltip={t(revealKey)}
          onClick={() => api.fsReveal(file.path).catch(showErrorToast)}
        >
          <OpenFolderIcon size={14} />
        </TooltipButton>
      </FilePathBar>
      {!preview && <p className="work-panel-empty is-late">{t('panel.files.loading')}</p>}
      {preview === 'failed' && <WorkTabEmptyState title={t('panel.files.error')} />}
      {typeof preview === 'object' && <Content file={file} preview={preview} />}
    </>
  );
}
