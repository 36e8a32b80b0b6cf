import { openReference, type ReferenceTarget, resolveWorkspacePath } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { useTranscriptContextMenu } from '../context-menu.tsx';
import { fileMenuItems } from '../markdown/index.ts';
import { FilePath } from './file-path.tsx';

interface ReferenceLinkProps {
  target: ReferenceTarget;
  /** The name on screen. */
  label: string;
}

/** A link to the subject of a call, which opens beside the conversation. */
export function ReferenceLink({ target, label }: ReferenceLinkProps) {
  const { t } = useTranslator();
  const openMenu = useTranscriptContextMenu();
  const isFile = target.kind === 'file';
  return (
    <TooltipButton
      className="reference-link"
      tooltip={t(isFile ? 'chat.previewFile' : 'chat.previewUrl')}
      ariaLabel={label}
      onClick={() => openReference(target)}
      onContextMenu={(event) => isFile && openMenu(event, { label, items: fileMenuItems(target) })}
    >
      {isFile ? <FilePath path={label} /> : <bdi className="truncate">{label}</bdi>}
    </TooltipButton>
  );
}

/** A file in the result of a call. One that lies outside of the project is only named. */
export function FileLink({ path }: { path: string }) {
  const workspace = useAppStore((state) => state.workspace?.path);
  const resolved = resolveWorkspacePath(path, workspace);
  if (!resolved) return <FilePath path={path} />;
  return <ReferenceLink target={{ kind: 'file', path: resolved }} label={path} />;
}
