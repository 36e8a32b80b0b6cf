import './file-path.css';
import { joinClassNames } from '#renderer/kit';
import { legibleName } from '#shared/legible';

/**
 * A path that the agent has named. Where it is too long, its folders are cut and the file's name
 * stays; letters written from right to left can't turn what stands beside it.
 */
export function FilePath({ path, className }: { path: string; className?: string }) {
  const shown = legibleName(path);
  const nameAt = Math.max(shown.lastIndexOf('/'), shown.lastIndexOf('\\'), -1) + 1;
  const isFolder = nameAt === shown.length;
  return (
    <bdi className={joinClassNames('file-path', className)}>
      {nameAt > 0 && (
        <span className="file-path-folder truncate">
          <bdi dir="ltr">{shown.slice(0, nameAt)}</bdi>
        </span>
      )}
      {!isFolder && <span className="file-path-name truncate">{shown.slice(nameAt)}</span>}
    </bdi>
  );
}
