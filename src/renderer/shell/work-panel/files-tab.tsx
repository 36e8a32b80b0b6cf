import './files-tab.css';
import { useLayoutEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { FOLDER_MIME_TYPE, useAppStore } from '#renderer/store';
import { FileViewer, type ShownFile } from './file-viewer.tsx';
import { ProjectTree, useProjectTree } from './project-tree.tsx';
import { WorkTabEmptyState } from './work-tab-empty-state.tsx';

/** The request that was carried out last, in whichever tab: each is carried out once. */
let lastHandledFileRequestSeq = 0;

const isOutsideProject = (path: string) => /^(?:attachments\/|\/|[a-z]:[\\/]|\\\\)/i.test(path);

function ProjectFiles({ hasProject }: { hasProject: boolean }) {
  const { t } = useTranslator();
  const request = useAppStore((state) => state.workPanelFileRequest);
  const [file, setFile] = useState<ShownFile>();
  const tree = useProjectTree(hasProject);
  const { reveal } = tree;

  useLayoutEffect(() => {
    if (!request || request.seq === lastHandledFileRequestSeq) return;
    const { seq, path, mimeType } = request;
    lastHandledFileRequestSeq = seq;
    const isFolder = mimeType === FOLDER_MIME_TYPE;
    if (hasProject && !isOutsideProject(path)) reveal(isFolder ? `${path}/` : path);
    setFile(isFolder ? undefined : { path, mimeType });
  }, [request, hasProject, reveal]);

  if (file) return <FileViewer file={file} onBack={() => setFile(undefined)} />;
  if (hasProject) return <ProjectTree tree={tree} onSelect={(path) => setFile({ path })} />;
  return (
    <WorkTabEmptyState
      title={t('panel.files.noWorkspace')}
      body={t('panel.files.noWorkspaceHint')}
    />
  );
}

/** The files of the project, and what is in one of them. Another project begins anew. */
export function FilesTab() {
  const project = useAppStore((state) => state.workspace?.path);
  return <ProjectFiles key={project ?? ''} hasProject={project !== undefined} />;
}
