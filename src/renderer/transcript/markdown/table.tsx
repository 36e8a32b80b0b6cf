/*
 * Draws a table with buttons that copy it as Markdown, save it as CSV or open it in a large
 * dialog. Both exports are made from the parsed node when a button is pressed, not from the drawn
 * elements, and read the source through the scope's context. The dialog shows the same table with
 * the same actions, apart from the one that opens it.
 */
import { type ReactNode, useContext, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  CopyIcon,
  Dialog,
  DialogBody,
  DownloadIcon,
  ExpandIcon,
  portalToOverlayRoot,
  saveFile,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { MarkdownScopeContext } from './scope.ts';
import type { MarkdownNode } from './syntax/tree.ts';
import { tableExport } from './table-export.ts';

/** How long the browser may take to fetch what is saved. */
const SAVE_MS = 1000;

function saveCsv(csv: string) {
  const url = URL.createObjectURL(new Blob([csv], { type: 'text/csv;charset=utf-8' }));
  saveFile(url, 'table.csv');
  // Revoking at once could take the address away before the download has read it; never revoking
  // would keep the blob in memory as long as the page lives.
  setTimeout(() => URL.revokeObjectURL(url), SAVE_MS);
}

function TableActions({ node, onExpand }: { node: MarkdownNode; onExpand?: () => void }) {
  const { t } = useTranslator();
  const { readSource } = useContext(MarkdownScopeContext);
  // Read without subscribing, so changes in the store do not draw the buttons again.
  const { showToast } = useAppStore.getState();
  const copy = async () => {
    try {
      // The export runs inside the try, so a table that cannot be turned into text ends in the
      // same message as a refused clipboard.
      await navigator.clipboard.writeText(tableExport(node, readSource).markdown);
      showToast(t('chat.tableCopied'), { variant: 'success' });
    } catch {
      showToast(t('chat.tableCopyFailed'), { variant: 'error' });
    }
  };
  // Only what throws before saveFile returns leads to the message; success is not announced.
  const save = () => {
    try {
      saveCsv(tableExport(node, readSource).csv);
    } catch {
      showToast(t('chat.tableExportFailed'), { variant: 'error' });
    }
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form
    <div className="markdown-table-actions" role="group" aria-label={t('chat.tableActions')}>
      <TooltipButton className="icon-btn" tooltip={t('chat.copyTableMarkdown')} onClick={copy}>
        <CopyIcon size={14} />
      </TooltipButton>
      <TooltipButton className="icon-btn" tooltip={t('chat.exportTableCsv')} onClick={save}>
        <DownloadIcon size={14} />
      </TooltipButton>
      {onExpand && (
        <TooltipButton className="icon-btn" tooltip={t('chat.tablePreview')} onClick={onExpand}>
          <ExpandIcon size={14} />
        </TooltipButton>
      )}
    </div>
  );
}

/** A table, with ways to take it along and to see it large. */
export function MarkdownTable({ node, children }: { node: MarkdownNode; children: ReactNode }) {
  const { t } = useTranslator();
  const [isExpanded, setExpanded] = useState(false);
  // One element used in two places. React mounts it separately in each, so state inside the cells
  // is not shared between the page and the dialog.
  const table = (
    <div className="table-wrap" dir="auto">
      <table>{children}</table>
    </div>
  );
  // The node's range in the source is put on the outer element; without a range React leaves the
  // attributes out.
  return (
    <div className="markdown-table" data-source-start={node.start} data-source-end={node.end}>
      {table}
      <TableActions node={node} onExpand={() => setExpanded(true)} />
      {isExpanded && (
        <Dialog
          title={t('chat.tablePreview')}
          size="large"
          className="markdown-table-preview"
          headerActions={<TableActions node={node} />}
          closeLabel={t('chat.closeTablePreview')}
          onClose={() => setExpanded(false)}
          portal={portalToOverlayRoot}
        >
          <DialogBody>
            <div className="prose-chat">{table}</div>
          </DialogBody>
        </Dialog>
      )}
    </div>
  );
}
