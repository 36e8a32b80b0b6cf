import './files-tab.css';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { FOLDER_MIME_TYPE, useAppStore } from '#renderer/store';
import { FileViewer, type ShownFile } from './file-viewer.tsx';
import { ProjectTree, useProjectTree } from './project-tree.tsx';
import { WorkTabEmptyState } from './work-tab-empty-state.tsx';

const isOutsideProject = (path: string) => /^(?:attachments\/|\/|[a-z]:[\\/]|\\\\)/i.test(path);

/** `named` is the path that the tab is called by. */
function ProjectFiles({ named, hasProject }: { named?: string | undefined; hasProject: boolean }) {
  const { t } = useTranslator();
  const request = useAppStore((state) => state.workPanelFileRequest);
  /** Each request is carried out once, and again when the tab comes back into view. */
  const carriedOut = useRef<typeof request>(undefined);
  const [file, setFile] = useState<ShownFile>();
  const tree = useProjectTree(hasProject);
  const { reveal } = tree;

  useLayoutEffect(() => {
    if (!request || request.path !== named || request === carriedOut.current) return;
    const { path, mimeType } = request;
    carriedOut.current = request;
    const isFolder = mimeType === FOLDER_MIME_TYPE;
    if (hasProject && !isOutsideProject(path)) reveal(isFolder ? `${path}/` : path);
    setFile(isFolder ? undefined : { path, mimeType });
  }, [request, named, hasProject, reveal]);

  return (
    <>
      {file && <FileViewer file={file} onBack={() => setFile(undefined)} />}
      {/* Who comes back from a file finds the list where it was. */}
      {hasProject && (
        <ProjectTree tree={tree} isHidden={!!file} onSelect={(path) => setFile({ path })} />
      )}
      {!file && !hasProject && (
        <WorkTabEmptyState
          title={t('panel.files.noWorkspace')}
          body={t('panel.files.noWorkspaceHint')}
        />
      )}
    </>
  );
}

/** The files of the project, and what is in one of them. Another project begins anew. */
export function FilesTab({ named }: { named?: string | undefined }) {
  const project = useAppStore((state) => state.workspace?.path);
  return <ProjectFiles key={project ?? ''} named={named} hasProject={project !== undefined} />;
}
