/*
 * Shows the four import workbenches behind a row of tabs. One table gives each kind its label and
 * its component, and both the tabs and the panels are made from it, so they can't get out of step.
 * All panels are mounted from the start; the selected tab only decides which one isn't hidden.
 */
import './import-page.css';
import { type ComponentType, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { SegmentedControl } from '#renderer/kit';
import type { TextKey } from '#shared/texts';
import {
  McpImportWorkbench,
  ModelConfigImportWorkbench,
  SessionImportWorkbench,
  SkillImportWorkbench,
} from './import-kinds.tsx';

const IMPORT_KINDS = {
  sessions: { labelKey: 'nav.sessions', Content: SessionImportWorkbench },
  models: { labelKey: 'settings.nav.models', Content: ModelConfigImportWorkbench },
  skills: { labelKey: 'settings.nav.skills', Content: SkillImportWorkbench },
  mcp: { labelKey: 'settings.nav.mcp', Content: McpImportWorkbench },
} as const satisfies Record<string, { labelKey: TextKey; Content: ComponentType }>;
type Kind = keyof typeof IMPORT_KINDS;
/**
 * The tabs stand in the order of the table. Object.keys is typed as plain strings, hence the cast.
 */
const kinds = Object.keys(IMPORT_KINDS) as Kind[];

/**
 * Tab and panel refer to each other by these ids, so both sides have to build them here.
 */
const tabId = (kind: Kind) => `import-tab-${kind}`;
const panelId = (kind: Kind) => `import-panel-${kind}`;

/** Takes over what other tools have left. Each kind keeps what was found while another one shows. */
export function ImportPage() {
  const { t } = useTranslator();
  const [current, setCurrent] = useState<Kind>('sessions');
  return (
    <>
      <div className="import-segment" data-setting="settings.importTitle">
        <SegmentedControl
          role="tablist"
          label={t('settings.import')}
          value={current}
          options={kinds.map((kind) => ({
            value: kind,
            label: t(IMPORT_KINDS[kind].labelKey),
            id: tabId(kind),
            controls: panelId(kind),
          }))}
          onChange={setCurrent}
        />
      </div>
      {kinds.map((kind) => {
        // Hidden and not removed: unmounting would discard the state of the workbench, and with it
        // the scan and the selection.
        const { Content } = IMPORT_KINDS[kind];
        return (
          <div
            key={kind}
            id={panelId(kind)}
            className="import-view"
            role="tabpanel"
            aria-labelledby={tabId(kind)}
            hidden={kind !== current}
          >
            <Content />
          </div>
        );
      })}
    </>
  );
}
