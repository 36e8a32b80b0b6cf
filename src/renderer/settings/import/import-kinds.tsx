/*
 * Sets up the shared import workbench for four kinds of things: chats, model configurations,
 * skills and MCP servers. Each component supplies the calls that scan and import, and the
 * functions that group, describe and search the items; the workbench keeps what was found and
 * chosen, and decides when these are called. The grouping, look and search functions must keep
 * their identity between drawings, because the workbench remembers its groups by them and its
 * group rows are redrawn when the look changes. Hence the useCallback wrappers and the search
 * functions outside the components.
 */
import { useCallback, useMemo, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { SettingsMenuSelect } from '#renderer/kit';
import { projectsByUse, useAppStore } from '#renderer/store';
import { fileReferenceName } from '#shared/composer';
import type {
  ImportSessionSummary,
  McpImportCandidate,
  ModelConfigImportCandidate,
  SkillImportCandidate,
} from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import { optionsOf } from '../rows.tsx';
import { groupBy, groupByProject, hostOfUrl } from './groups.ts';
import { ImportWorkbench } from './import-workbench.tsx';

/**
 * Every source that an item can carry needs an entry here, since group names are looked up by it.
 * The `satisfies` has the compiler check that each value is a known text key.
 */
const SOURCES = {
  'claude-code': 'settings.importSourceClaudeCode',
  opencode: 'settings.importSourceOpenCode',
  codex: 'settings.importSourceCodex',
  wexa: 'settings.importSourceWexa',
  'cc-switch': 'settings.importSourceCcSwitch',
  'claude-desktop': 'settings.importAgentScanSourceClaudeDesktop',
  'cursor-global': 'settings.importAgentScanSourceCursorGlobal',
  'cursor-project': 'settings.importAgentScanSourceCursorProject',
  'claude-user': 'settings.importAgentScanSourceClaudeUser',
  'claude-project': 'settings.importAgentScanSourceClaudeProject',
} as const satisfies Record<string, TextKey>;

const GROUPINGS = {
  source: 'settings.importGroupBySource',
  path: 'settings.importGroupByPath',
} as const;
const MODES = {
  copy: 'settings.importAgentScanModeCopy',
  link: 'settings.importAgentScanModeLink',
} as const;

/** Everything by the tool that it comes from, with the place where that keeps it. */
function useGroupsBySource<Item extends { source: keyof typeof SOURCES; path?: string }>(
  placeOf?: (item: Item) => string,
) {
  const { t } = useTranslator();
  // The result changes only with the language function or `placeOf`, so a `placeOf` written inline
  // would cause new groups at each drawing.
  return useCallback(
    (items: readonly Item[]) =>
      groupBy(items, (item) => {
        // Without `placeOf` the path is undefined for all items, and the id differs by source
        // alone. With it, two files of one source give two groups of the same name, told apart by
        // their paths.
        const path = placeOf?.(item);
        return { id: `${item.source} ${path}`, name: t(SOURCES[item.source]), path };
      }),
    [t, placeOf],
  );
}

export function SessionImportWorkbench() {
  const { t, language } = useTranslator();
  const [grouping, setGrouping] = useState<keyof typeof GROUPINGS>('source');
  const bySource = useGroupsBySource<ImportSessionSummary>();
  // A new grouping gives a new function, which makes the workbench sort what it has already found
  // into other groups, without another scan.
  const groupsOf = useCallback(
    (items: readonly ImportSessionSummary[]) =>
      grouping === 'source'
        ? bySource(items)
        : groupByProject(items, t('settings.importNoProject')),
    [grouping, bySource, t],
  );
  // Remembered because `lookOf` depends on it: a new formatter at each drawing would have all
  // group rows drawn again.
  const date = useMemo(
    () => new Intl.DateTimeFormat(language, { dateStyle: 'medium' }),
    [language],
  );
  const lookOf = useCallback(
    ({ title, messageCount, updatedAt, source, projectPath }: ImportSessionSummary) => {
      // Only null means that the count is unknown; 0 is shown as a count.
      const messages =
        messageCount === null
          ? t('settings.importMessagesUnknown')
          : t('settings.importMessages', { count: messageCount });
      // What its group does not say.
      const origin =
        grouping === 'path' ? t(SOURCES[source]) : projectPath && fileReferenceName(projectPath);
      // A chat without a project has no origin when grouped by source. The filter below drops it,
      // so no separator is left dangling at the end.
      const facts = [messages, date.format(new Date(updatedAt)), origin];
      return { title, detail: facts.filter(Boolean).join(' · ') };
    },
    [t, date, grouping],
  );
  const tools = (['claude-code', 'opencode', 'codex', 'wexa'] as const).map((id) => t(SOURCES[id]));
  // `foundText` speaks of all that was found, `countText` of one group. The store is asked for at
  // the time of each call, so these functions don't work on an old state.
  return (
    <ImportWorkbench
      description={tools.join(' · ')}
      scan={async () => {
        const { sessions, truncated } = await api.scanImportSessions();
        // A limit is there only if the scan left out some chats of codex; otherwise no hint is
        // shown.
        const limit = truncated?.codex;
        return {
          items: sessions,
          hint: limit ? t('settings.importCodexCapped', { limit }) : undefined,
        };
      }}
      // What has arrived is in sight also when the application ends before the last.
      onStart={(chosen) => useAppStore.getState().restoreProjects(projectsByUse(chosen))}
      run={api.runImportSessions}
      refresh={() => useAppStore.getState().refreshSessions({ revealProjects: true })}
      groupsOf={groupsOf}
      lookOf={lookOf}
      textOf={textOfSession}
      foundText={(count) => t('settings.importFound', { count })}
      countText={(count) => t('settings.importSessionCount', { count })}
      emptyText={t('settings.importNone')}
      selectAllText={t('settings.importSelectAll')}
      selectGroupText={(name) => t('settings.importSelectGroup', { name })}
      resultKey="settings.importResult"
      option={
        <SettingsMenuSelect
          label={t('settings.importGroupBy')}
          value={grouping}
          options={optionsOf(GROUPINGS, t)}
          onChange={setGrouping}
        />
      }
    />
  );
}
/**
 * The fallback keeps the word "null" out of what a search looks at. The constant may stand below
 * its use, as it is read only when the component is drawn.
 */
const textOfSession = ({ title, projectPath }: ImportSessionSummary) =>
  `${title}\n${projectPath ?? ''}`;

export function ModelConfigImportWorkbench() {
  const { t } = useTranslator();
  const groupsOf = useGroupsBySource<ModelConfigImportCandidate>();
  const lookOf = useCallback(
    ({ name, modelIds, baseUrl, hasSecret }: ModelConfigImportCandidate) => {
      // An address without a scheme works too: localhost:8080/v1 parses with "localhost" as its
      // scheme and an empty host, so hostOfUrl cuts the text itself and gives localhost:8080. A
      // missing address gives '' and leaves the count of models alone in the detail.
      const host = hostOfUrl(baseUrl ?? '');
      const models = t('settings.importModelsCount', { count: modelIds.length });
      // The row says only whether there is a key, not what it is.
      return {
        title: name,
        fact: t(hasSecret ? 'settings.importModelsHasKey' : 'settings.importModelsNoKey'),
        detail: host ? `${models} · ${host}` : models,
      };
    },
    [t],
  );
  return (
    <ImportWorkbench
      description={t('settings.importModelsScanDesc')}
      scan={async () => ({ items: (await api.scanImportModelConfigs()).providers })}
      run={api.runImportModelConfigs}
      refresh={() => useAppStore.getState().refreshProviders()}
      groupsOf={groupsOf}
      lookOf={lookOf}
      textOf={nameOfModel}
      foundText={(count) => t('settings.importModelsFound', { count })}
      emptyText={t('settings.importModelsNone')}
      selectAllText={t('settings.importModelsSelectAll')}
      selectGroupText={(name) => t('settings.importModelsSelectGroup', { name })}
      resultKey="settings.importResult"
    />
  );
}
/**
 * A search goes by the name alone; model ids and host, though partly on show, are not looked at.
 */
const nameOfModel = ({ name }: ModelConfigImportCandidate) => name;

export function SkillImportWorkbench() {
  const { t } = useTranslator();
  const [mode, setMode] = useState<keyof typeof MODES>('copy');
  const groupsOf = useGroupsBySource<SkillImportCandidate>();
  // An empty description gives way to the path, so the second line isn't blank.
  const lookOf = useCallback(
    ({ name, description, path, shape }: SkillImportCandidate) => ({
      title: name,
      fact: t(
        shape === 'dir' ? 'settings.importAgentScanShapeDir' : 'settings.importAgentScanShapeFile',
      ),
      detail: description || path,
    }),
    [t],
  );
  // The mode belongs to the whole run and not to single skills: the one selected when the import
  // starts holds for all that are chosen. There is no `refresh` here, so afterwards only the scan
  // is repeated.
  return (
    <ImportWorkbench
      description={t('settings.importAgentSkillsDesc')}
      scan={async () => {
        const { skills, problems } = await api.scanExternalSkills();
        return { items: skills, problems, hint: t('settings.importAgentScanModeHint') };
      }}
      run={(selections) => api.runExternalSkillsImport({ selections, mode })}
      groupsOf={groupsOf}
      lookOf={lookOf}
      textOf={textOfSkill}
      foundText={(count) => t('settings.importAgentScanFoundSkills', { count })}
      emptyText={t('settings.importAgentScanNone')}
      selectAllText={t('settings.importSelectAll')}
      selectGroupText={(name) =>
        t('common.labelled', { label: t('settings.importSelectAll'), value: name })
      }
      resultKey="settings.importAgentScanResult"
      option={
        <SettingsMenuSelect
          label={t('settings.importAgentScanMode')}
          value={mode}
          options={optionsOf(MODES, t)}
          onChange={setMode}
        />
      }
    />
  );
}
/**
 * The line break keeps the end of the name from running into the description.
 */
const textOfSkill = ({ name, description }: SkillImportCandidate) => `${name}\n${description}`;

export function McpImportWorkbench() {
  const { t } = useTranslator();
  // Servers are grouped by source and path, so each configuration file gets a group of its own
  // with its path in the header.
  const groupsOf = useGroupsBySource<McpImportCandidate>(pathOfServer);
  // The detail has three cases: a usable target is shown as code, a foreign one is named within a
  // sentence, and a missing one is reported as such. The last two are the servers that the scan
  // below marks as unusable.
  const lookOf = useCallback(
    ({ label, transport, target, isForeign }: McpImportCandidate) => ({
      title: label,
      fact: t(
        transport === 'http'
          ? 'settings.importAgentScanTransportHttp'
          : 'settings.importAgentScanTransportStdio',
      ),
      detail:
        target && !isForeign ? (
          <code>{target}</code>
        ) : (
          t(target ? 'settings.importForeignAddress' : 'settings.importNoTarget', {
            address: target,
          })
        ),
    }),
    [t],
  );
  return (
    <ImportWorkbench
      description={t('settings.importAgentMcpDesc')}
      scan={async () => {
        const { servers, problems } = await api.scanExternalMcp();
        // Unusable servers stay in the list, where their detail tells the reason, but their boxes
        // are disabled and the boxes for a group or for all pass over them.
        return {
          items: servers.map((server) => ({
            ...server,
            isUnusable: !server.target || server.isForeign === true,
          })),
          problems,
        };
      }}
      run={api.runExternalMcpImport}
      groupsOf={groupsOf}
      lookOf={lookOf}
      textOf={textOfServer}
      foundText={(count) => t('settings.importAgentScanFoundMcp', { count })}
      emptyText={t('settings.importAgentScanNone')}
      selectAllText={t('settings.importSelectAll')}
      selectGroupText={(name) =>
        t('common.labelled', { label: t('settings.importSelectAll'), value: name })
      }
      resultKey="settings.importAgentScanResult"
    />
  );
}
/**
 * Stands outside the component so that it stays the same function, as useGroupsBySource requires.
 */
const pathOfServer = ({ path }: McpImportCandidate) => path;
const textOfServer = ({ label, target }: McpImportCandidate) => `${label}\n${target}`;
