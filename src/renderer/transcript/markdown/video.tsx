/*
 * Plays videos and recordings from the disk or the web. A source that begins with http: or https:
 * goes through WebMedia; any other is resolved to a path, for which the main API lends an address
 * that has to be given back. The hook useVideoPreview owns that loan for video and audio alike,
 * and Player shows loading, playing or failure. Trying again means a new attempt number, which
 * mounts a new Player or asks for a new address.
 */
import { useContext, useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, DownloadIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { VideoSource } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { useOtherMachine } from '../session.ts';
import { FileElsewhere } from './file-elsewhere.tsx';
import { localFilePath } from './places.ts';
import { MarkdownScopeContext } from './scope.ts';
import { WebMedia } from './web-media.tsx';

/** Lends the address of a video for as long as somebody can see it. */
function useVideoPreview(path: string | undefined, attempt: number) {
  const sessionId = useAppStore((state) => state.activeSessionId);
  const [preview, setPreview] = useState<VideoSource>();
  const [hasFailed, setFailed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew
  useEffect(() => {
    // Both belong to one run of the effect, so a late answer cannot be mistaken for that of the
    // run after it.
    let isOver = false;
    let lent = '';
    // Errors are dropped, since nothing on the screen depends on the release any more.
    const release = (url: string) => void api.fsVideoRelease(url).catch(() => {});
    const acquire = async () => {
      // A missing path takes the same way as a file that is not found: it throws, and hasFailed
      // becomes true.
      const { match } = path ? await api.fsResolveRef(path, sessionId) : { match: null };
      if (!match) throw new Error('Video not found');
      const source = await api.fsVideoSource(match.absolutePath);
      // The cleanup has already run and found nothing to release, so an address that arrives this
      // late is given back here; otherwise it would stay lent.
      if (isOver) return release(source.url);
      lent = source.url;
      setPreview(source);
    };
    // The old address was released by the cleanup, so it must not be played while the new one is
    // on its way.
    setPreview(undefined);
    setFailed(false);
    acquire().catch(() => !isOver && setFailed(true));
    return () => {
      isOver = true;
      if (lent) release(lent);
    };
  }, [path, sessionId, attempt]);
  return { preview, hasFailed };
}

/** Plays a video that a text speaks of: one of the disk, or after a press, one of the web. */
export function LocalVideo({ source, label = '' }: { source: string; label?: string }) {
  const { workspaceRoot, baseDir } = useContext(MarkdownScopeContext);
  // Used as the key of Player: a press on retry mounts it anew, which clears its memory of the
  // failure and loads the same address again.
  const [attempt, setAttempt] = useState(0);
  if (/^https?:/i.test(source)) {
    return (
      <WebMedia url={source} label={label}>
        {(address) => (
          <Player
            key={attempt}
            url={address}
            name={label}
            onRetry={() => setAttempt(attempt + 1)}
          />
        )}
      </WebMedia>
    );
  }
  return <DiskVideo path={localFilePath(source, workspaceRoot, baseDir)} label={label} />;
}

interface DiskVideoProps {
  path: string | undefined;
  label?: string;
}

/** Plays a video of the disk. */
export function DiskVideo(props: DiskVideoProps) {
  const machine = useOtherMachine();
  // Decided before VideoHere is mounted, so no address is asked for when the file lies on another
  // machine. Without a path VideoHere takes over and shows the failure.
  if (machine && props.path) return <FileElsewhere path={props.path} machine={machine} />;
  return <VideoHere {...props} />;
}

function VideoHere({ path, label = '' }: DiskVideoProps) {
  const { t } = useTranslator();
  // A higher number runs the effect of useVideoPreview again, which releases the old address and
  // borrows a new one.
  const [attempt, setAttempt] = useState(0);
  const { preview, hasFailed } = useVideoPreview(path, attempt);
  const [isSaving, setSaving] = useState(false);
  const save = async (url: string) => {
    const { showToast } = useAppStore.getState();
    setSaving(true);
    try {
      const { canceled } = await api.fsVideoSave(url);
      // Closing the save dialog is no failure, so it passes without a message.
      if (!canceled) showToast(t('chat.video.saved'), { variant: 'success' });
    } catch {
      showToast(t('chat.video.saveFailed'), { variant: 'error' });
    }
    // Reached after success and failure alike, because the catch lets nothing through; the button
    // can be pressed again.
    setSaving(false);
  };
  // The address is the key, so a player that broke is replaced once its address is withdrawn, and
  // the next one starts without the old failure.
  return (
    <Player
      key={preview?.url}
      url={preview?.url}
      name={label || preview?.name || ''}
      hasFailed={hasFailed}
      onRetry={() => setAttempt(attempt + 1)}
    >
      {preview && (
        <Button size="sm" variant="ghost" disabled={isSaving} onClick={() => save(preview.url)}>
          <DownloadIcon size={14} />
          {t('chat.video.save')}
        </Button>
      )}
    </Player>
  );
}

/** Plays a recording that a text speaks of: one of the disk, or after a press, one of the web. */
export function MarkdownAudio({ source }: { source: string }) {
  const { workspaceRoot, baseDir } = useContext(MarkdownScopeContext);
  // The same division as in LocalVideo, but without a way to retry.
  if (!/^https?:/i.test(source)) {
    return <DiskAudio path={localFilePath(source, workspaceRoot, baseDir)} />;
  }
  return (
    <WebMedia url={source} label="">
      {/* biome-ignore lint/a11y/useMediaCaption: what the agent finds has none */}
      {(address) => <audio className="chat-audio" controls preload="metadata" src={address} />}
    </WebMedia>
  );
}

function DiskAudio({ path }: { path: string | undefined }) {
  const { t } = useTranslator();
  // The attempt stays 0, so a new address is borrowed only when the path or the session changes.
  const { preview, hasFailed } = useVideoPreview(path, 0);
  const [isBroken, setBroken] = useState(false);
  if (hasFailed || isBroken) {
    return (
      <span role="alert" className="chat-video">
        {t('chat.audio.previewFailed')}
      </span>
    );
  }
  // Stands there with its controls before the address has come; src is undefined until then.
  return (
    // biome-ignore lint/a11y/useMediaCaption: what the agent finds has none
    <audio
      className="chat-audio"
      controls
      preload="metadata"
      src={preview?.url}
      title={preview && legibleName(preview.name)}
      onError={() => setBroken(true)}
    />
  );
}

function Player(props: {
  url: string | undefined;
  name: string;
  hasFailed?: boolean;
  onRetry(): void;
  children?: React.ReactNode;
}) {
  const { url, name, onRetry, children } = props;
  const { t } = useTranslator();
  const [isBroken, setBroken] = useState(false);
  // Two failures meet here: the caller could not get an address, or the element could not play the
  // one it got.
  const hasFailed = props.hasFailed || isBroken;
  // Exactly one of video, loading note and alert is drawn: a failure rules out the other two, and
  // without one the address decides. The name stays visible in all three.
  return (
    <span className="chat-video">
      {url && !hasFailed && (
        // biome-ignore lint/a11y/useMediaCaption: what the agent finds has none
        <video
          controls
          playsInline
          preload="metadata"
          src={url}
          aria-label={t('chat.video.player')}
          onError={() => setBroken(true)}
        />
      )}
      {!url && !hasFailed && <span role="status">{t('common.loading')}</span>}
      {hasFailed && <span role="alert">{t('chat.video.previewFailed')}</span>}
      <span className="chat-video-actions">
        <span className="chat-video-name truncate">{legibleName(name)}</span>
        {children}
        {hasFailed && (
          <Button size="sm" variant="ghost" onClick={onRetry}>
            {t('chat.video.retry')}
          </Button>
        )}
      </span>
    </span>
  );
}
