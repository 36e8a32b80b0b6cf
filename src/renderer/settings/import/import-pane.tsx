/*
 * Draws a row of tabs and one panel for each kind of import, all from a single table of labels and
 * components. The chosen kind is the only state here. Changing it moves the `hidden` attribute
 * from one panel to another and leaves every component mounted.
 */
import './import-pane.css';
import { type ComponentType, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { SegmentedControl } from '#renderer/kit';
import type { TextKey } from '#shared/texts';
import { ModelImport, ServerImport, SessionImport, SkillImport } from './import-kinds.tsx';

/**
 * A new kind needs only an entry here: the type, the tab, the panel and their ids follow from its
 * key.
 */
const KINDS = {
  sessions: { labelKey: 'nav.sessions', Content: SessionImport },
  models: { labelKey: 'settings.nav.models', Content: ModelImport },
  skills: { labelKey: 'settings.nav.skills', Content: SkillImport },
  mcp: { labelKey: 'settings.nav.mcp', Content: ServerImport },
} as const satisfies Record<string, { labelKey: TextKey; Content: ComponentType }>;
type Kind = keyof typeof KINDS;
const kinds = Object.keys(KINDS) as Kind[];

/**
 * The tab names its panel through `controls`, and the panel its tab through `aria-labelledby`; the
 * ids must match on both sides.
 */
const tabId = (kind: Kind) => `import-tab-${kind}`;
const panelId = (kind: Kind) => `import-panel-${kind}`;

/** Takes over what other tools have left. Each kind keeps what was found while another one shows. */
export function ImportPane() {
  const { t } = useTranslator();
  const [current, setCurrent] = useState<Kind>('sessions');
  return (
    <>
      <div className="import-kinds" data-setting="settings.importTitle">
        <SegmentedControl
          role="tablist"
          label={t('settings.import')}
          value={current}
          options={kinds.map((kind) => ({
            value: kind,
            label: t(KINDS[kind].labelKey),
            id: tabId(kind),
            controls: panelId(kind),
          }))}
          onChange={setCurrent}
        />
      </div>
      {kinds.map((kind) => {
        // Taken out under a capital letter because JSX treats a lowercase tag as an HTML element.
        const { Content } = KINDS[kind];
        return (
          <div
            key={kind}
            id={panelId(kind)}
            className="import-panel"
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
