/*
 * Draws the bar with a file's path, followed by whatever controls the caller puts in.
 */
import type { ReactNode } from 'react';
import { FilePath } from '#renderer/transcript';

/** Which file is shown below. */
export function FilePathBar({ path, children }: { path: string; children?: ReactNode }) {
  return (
    <div className="work-panel-path" title={path}>
      <FilePath path={path} />
      {children}
    </div>
  );
}
