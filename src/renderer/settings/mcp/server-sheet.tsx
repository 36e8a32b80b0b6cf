/*
 * Edits one MCP server, new or saved, and shows how its last test went. The draft starts from the
 * saved record or from the empty draft and is held by useDraft; the field groups alter it only
 * through `change`. The transport decides which group is shown. Saving turns the draft into a
 * record, checks that its id and label are free in the place, stores it and waits for the list to
 * settle before it reports success and closes.
 */
import { useState } from 'react';
import { api, translator, useTranslator } from '#renderer/foundation';
import {
  Button,
  FetchIcon,
  Field,
  Input,
  KeyValueRows,
  SegmentedControl,
  StatusMark,
  WarningIcon,
} from '#renderer/kit';
import type { McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { legible } from '#shared/legible';
import { type Place, resolveScope } from '#shared/projects';
import { ActiveField, DraftSheet, useDraft } from '../capabilities/draft-sheet.tsx';
import { scopeIn } from '../capabilities/levels.ts';
import { saySuccess } from '../capabilities/use-capability-data.ts';
import {
  emptyMcpDraft,
  isInsecureHttpUrl,
  launcherPreset,
  MCP_LAUNCHER_PRESETS,
  type McpLauncher,
  type McpServerDraft,
  mcpDraftFromRecord,
  mcpDraftToRecord,
  mcpIdFromName,
  validateMcpDraft,
} from './server-draft.ts';
import { ProgramIcon } from './server-status.tsx';

export interface McpServerEditorSheetProps {
  open: boolean;
  /** The one to edit; without it, a new one is made. */
  server?: McpServerRecord | undefined;
  /**
   * Where the sheet looks for clashes and where it saves.
   */
  place: Place;
  projectName: string | undefined;
  /**
   * Undefined counts as idle, for which no result is shown.
   */
  status: McpServerStatus | undefined;
  isTesting: boolean;
  onTest(): void;
  /** Shows it in the list before the sheet closes. */
  settle(): Promise<void>;
  onClose(): void;
}

/** An id or a name that another server of the place has would make them hard to tell apart. */
async function assertFree({ id, label }: McpServerRecord, place: Place, isNew: boolean) {
  // Asked afresh at each save, so servers added while the sheet was open count too. The list also
  // holds the server being edited.
  const { servers } = await api.listMcpServers(place);
  // The label was trimmed when the record was made, so only case is left to level out. "GitHub"
  // clashes with a stored " github ".
  const wanted = label.toLocaleLowerCase();
  // A server with the same id is a clash only for a new one; when editing, it is the server
  // itself, and its label must not be held against it. For the others the labels are compared.
  const isTaken = servers.some((other) =>
    other.id === id ? isNew : other.label.trim().toLocaleLowerCase() === wanted,
  );
  // Throwing here ends the save before anything is stored.
  if (isTaken) throw new Error(translator.t('settings.mcpDuplicate'));
}

/** Sets up an MCP server. */
export function McpServerEditorSheet(props: McpServerEditorSheetProps) {
  const { open, server, place, projectName, status, isTesting, onTest, onClose } = props;
  const { t } = useTranslator();
  // Taken once, when the sheet is mounted. A `server` prop that changes later does not disturb
  // what has been typed, so showing another server needs a new mount.
  const [start] = useState(() => (server ? mcpDraftFromRecord(server) : emptyMcpDraft));
  // Until the user types an id, it follows the label: "My Server" gives "my-server". A saved
  // server counts as having its own, so a new label leaves its id alone.
  const [hasOwnId, setOwnId] = useState(server !== undefined);
  const isNew = server === undefined;
  const draft = useDraft<McpServerDraft>({
    start,
    problemOf: validateMcpDraft,
    async save(fields) {
      // An edited server keeps the scope it has; only a new one takes it from the place.
      const scope = server ? resolveScope(server.scope) : scopeIn(place);
      // The record from before goes along so that an untouched line of arguments keeps the stored
      // list instead of being split anew.
      const saved = mcpDraftToRecord(fields, scope, server);
      // Must come before the upsert, which would otherwise store the clashing server.
      await assertFree(saved, place, isNew);
      // The place is spread last, so its fields win over those of the same name in the record.
      await api.upsertMcpServer({ ...saved, ...place });
      // If this or a step before it fails, neither the success message nor onClose is reached, and
      // the sheet stays with the typed fields.
      await props.settle();
      saySuccess(isNew ? 'settings.mcpAdded' : 'settings.mcpSaved', { name: saved.label });
      onClose();
    },
  });
  const { fields, change } = draft;
  const isOfProject = place.level === 'project';
  // Only a new draft can be pristine. "npx" is the command that the empty draft starts with, so it
  // counts as nothing typed, as does an empty command; choosing uvx ends it. Arguments, variables,
  // headers and the description are not looked at.
  const isPristine =
    isNew &&
    !fields.id.trim() &&
    !fields.label.trim() &&
    !fields.url.trim() &&
    ['', 'npx'].includes(fields.command.trim().toLowerCase());
  // The id can be typed only for a new server: assertFree knows an edited one by its id and would
  // take a changed one for another server.
  return (
    <DraftSheet
      open={open}
      title={isNew ? 'extensions.mcp.addTitle' : 'extensions.mcp.editTitle'}
      hint={
        isOfProject && projectName
          ? t('settings.mcpProjectSubtitle', { project: projectName })
          : t('extensions.mcp.sheetSubtitle')
      }
      draft={draft}
      isPristine={isPristine}
      onClose={onClose}
      aside={
        isNew ? (
          <span className="draft-note">{t('extensions.mcp.testAfterSave')}</span>
        ) : (
          <Button
            variant="ghost"
            // A test would try the saved server, and not what has been typed since.
            disabled={isTesting || draft.isChanged || server.toAgreeTo !== undefined}
            title={draft.isChanged ? t('extensions.mcp.testAfterSave') : undefined}
            onClick={onTest}
          >
            {t(isTesting ? 'extensions.mcp.testing' : 'extensions.mcp.test')}
          </Button>
        )
      }
    >
      <Field label={t('extensions.mcp.transport')}>
        <SegmentedControl
          label={t('extensions.mcp.transport')}
          value={fields.transport}
          options={[
            { value: 'stdio', label: t('extensions.mcp.transportStdio'), icon: ProgramIcon },
            { value: 'http', label: t('extensions.mcp.transportHttp'), icon: FetchIcon },
          ]}
          onChange={(transport) => change({ transport })}
        />
      </Field>
      <div className="draft-pair">
        <Field label={t('extensions.mcp.label')}>
          <Input
            placeholder={t('extensions.mcp.labelPlaceholder')}
            value={fields.label}
            onChange={({ target: { value: label } }) =>
              change({ label, ...(!hasOwnId && { id: mcpIdFromName(label) }) })
            }
          />
        </Field>
        <Field label={t('extensions.mcp.id')} hint={t('extensions.mcp.idHint')}>
          <Input
            placeholder="context7"
            disabled={!isNew}
            value={fields.id}
            onChange={({ target }) => {
              // Holds even if the field is emptied again: from then on the label no longer fills
              // in an id.
              setOwnId(true);
              change({ id: target.value });
            }}
          />
        </Field>
      </div>
      {fields.transport === 'stdio' ? (
        <ProgramFields fields={fields} change={change} />
      ) : (
        <AddressFields fields={fields} change={change} />
      )}
      <Field label={t('extensions.mcp.description')}>
        <Input
          placeholder={t('extensions.mcp.descriptionPlaceholder')}
          value={fields.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <ActiveField
        level={place.level}
        projectName={projectName}
        hint={t(isOfProject ? 'settings.projectScopeHint' : 'settings.globalScopeHint')}
        name={fields.label || fields.id || t('extensions.mcp.thisServer')}
        isOn={fields.enabled}
        onChange={(enabled) => change({ enabled })}
      />
      {server && <TestResult status={status} isTesting={isTesting} />}
    </DraftSheet>
  );
}

interface FieldsProps {
  fields: McpServerDraft;
  change(part: Partial<McpServerDraft>): void;
}

/**
 * The values are the last part of text keys, which ProgramFields completes, and their literal
 * types let the compiler check the whole key.
 */
const COMMAND_HINTS: Record<McpLauncher, 'commandHintNpx' | 'commandHintUvx' | 'commandHint'> = {
  npx: 'commandHintNpx',
  uvx: 'commandHintUvx',
  custom: 'commandHint',
};

/**
 * Takes the command either from a preset or from a free field. The launcher is not stored but
 * derived from the command at each render, so typing "uvx" into the free field switches the
 * control to uvx and hides that field.
 */
function ProgramFields({ fields, change }: FieldsProps) {
  const { t } = useTranslator();
  const launcher = launcherPreset(fields.command);
  return (
    <>
      <Field
        label={t('extensions.mcp.command')}
        hint={t(`extensions.mcp.${COMMAND_HINTS[launcher]}`)}
      >
        <SegmentedControl<McpLauncher>
          label={t('extensions.mcp.command')}
          value={launcher}
          options={[
            ...MCP_LAUNCHER_PRESETS.map((value) => ({ value, label: value })),
            { value: 'custom', label: t('extensions.mcp.launcherCustom') },
          ]}
          onChange={(next) => {
            // Choosing the active launcher again must not touch the command, or a typed path would
            // be lost. Choosing custom empties it, because a command left at "npx" would be read
            // as that preset again.
            if (next !== launcher) change({ command: next === 'custom' ? '' : next });
          }}
        />
      </Field>
      {launcher === 'custom' && (
        <Field label={t('extensions.mcp.commandPath')} hint={t('extensions.mcp.commandHint')}>
          <Input
            className="draft-code"
            placeholder={t('extensions.mcp.commandPlaceholder')}
            value={fields.command}
            onChange={({ target }) => change({ command: target.value })}
          />
        </Field>
      )}
      <Field label={t('extensions.mcp.args')} hint={t('extensions.mcp.argsHint')}>
        <Input
          className="draft-code"
          placeholder={launcher === 'uvx' ? 'mcp-server-git' : '-y @upstash/context7-mcp'}
          value={fields.args}
          onChange={({ target }) => change({ args: target.value })}
        />
      </Field>
      <Field label={t('extensions.mcp.env')} hint={t('extensions.mcp.envHint')}>
        <KeyValueRows
          isSecret
          pairs={fields.env}
          keyPlaceholder="API_KEY"
          valuePlaceholder={t('extensions.mcp.valuePlaceholder')}
          addLabel={t('extensions.mcp.addEnv')}
          onChange={(env) => change({ env })}
        />
      </Field>
    </>
  );
}

/**
 * Takes the address and headers of a remote server. The warning follows the address as it is typed
 * and does not prevent saving, since validateMcpDraft accepts http. Plain http to localhost gives
 * no warning, and neither does an address that cannot be parsed yet.
 */
function AddressFields({ fields, change }: FieldsProps) {
  const { t } = useTranslator();
  return (
    <>
      <Field label={t('extensions.mcp.url')} hint={t('extensions.mcp.urlHint')}>
        <Input
          className="draft-code"
          placeholder="https://mcp.example.com/sse"
          value={fields.url}
          onChange={({ target }) => change({ url: target.value })}
        />
      </Field>
      {isInsecureHttpUrl(fields.url) && (
        <p className="draft-warning" role="note">
          <WarningIcon size={15} />
          {t('extensions.mcp.insecureHttpWarning')}
        </p>
      )}
      <Field label={t('extensions.mcp.headers')} hint={t('extensions.mcp.headersHint')}>
        <KeyValueRows
          isSecret
          pairs={fields.headers}
          keyPlaceholder="Authorization"
          valuePlaceholder={t('extensions.mcp.valuePlaceholder')}
          addLabel={t('extensions.mcp.addHeader')}
          onChange={(headers) => change({ headers })}
        />
      </Field>
    </>
  );
}

/**
 * Limits the names only; the count in the text above them is the full toolCount.
 */
const MAX_TEST_TOOL_NAMES = 24;

function TestResult(props: { status: McpServerStatus | undefined; isTesting: boolean }) {
  const { status, isTesting } = props;
  const { t } = useTranslator();
  const { toolCount = 0, toolNames = [], message } = status ?? {};
  // A running test goes before the last status, so an old failure is not shown while a new attempt
  // is under way.
  const state = isTesting ? 'connecting' : (status?.state ?? 'idle');
  // Returning here also narrows the state to the three that the tables below have entries for.
  if (state === 'idle') return null;
  // Exactly 24 names are shown without the dots; 30 give the first 24 and the dots.
  const more = toolNames.length > MAX_TEST_TOOL_NAMES ? ' …' : '';
  // A failure without a message, or with an empty one, gets the general text.
  const text = {
    ready: t('extensions.mcp.testReady', { count: toolCount }),
    connecting: t('extensions.mcp.testConnecting'),
    failed: message ? legible(message) : t('extensions.mcp.testFailed'),
  }[state];
  const mark = { ready: 'completed', connecting: 'running', failed: 'failed' } as const;
  // The no-break space ties each dot to the name before it, so a line can break after a dot but
  // never begin with one.
  return (
    <div className="server-test" role="status">
      <StatusMark status={mark[state]} label={t(`extensions.mcp.state.${state}`)} />
      <p>{text}</p>
      {state === 'ready' && toolNames.length > 0 && (
        <p className="server-tools">
          {toolNames.slice(0, MAX_TEST_TOOL_NAMES).map(legible).join('\u00a0· ') + more}
        </p>
      )}
    </div>
  );
}
