/*
 * Draws the installed plugins as one section for each group, with a row for each member. The
 * groups arrive already filtered and sorted, while the projects and the service states are read
 * here once and shared out to the rows. The service states are read again whenever the host
 * reports a changed plugin.
 */
import { useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, EmptyState } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { WorkspaceRecord } from '#shared/host';
import type { PluginServiceState } from '#shared/ipc';
import { loadDevPlugin } from './actions.ts';
import type { groupPlugins } from './installed-groups.ts';
import { openDialog, usePluginsView } from './page-state.ts';
import { PluginRow } from './plugin-row.tsx';

/** The projects to choose from, and how the plugins' services are. Without an answer, none. */
function useSurroundings() {
  const [projects, setProjects] = useState<WorkspaceRecord[]>([]);
  const [services, setServices] = useState<PluginServiceState[]>([]);
  useEffect(() => {
    // Answers can arrive after the panel has gone. The cleanup sets this flag, and both reads
    // check it before they touch the state.
    let isOver = false;
    // A failed read counts as an empty list, so the rows then show no services instead of old
    // ones.
    const readServices = () =>
      api
        .listPluginServices()
        .catch(() => [])
        .then((states) => isOver || setServices(states));
    void readServices();
    void api
      .listProjects()
      .catch(() => ({ projects: [] }))
      .then((answer) => isOver || setProjects(answer.projects));
    // The subscription returns its own end, which the cleanup must call, or the listener would
    // outlive the panel.
    const end = api.onPluginChanged(readServices);
    return () => {
      isOver = true;
      end();
    };
  }, []);
  return { projects, services };
}

/** The installed plugins; `installedGroups` has those that the user looks for. */
export function InstalledPluginsPanel({
  installedGroups,
}: {
  installedGroups: ReturnType<typeof groupPlugins>;
}) {
  const { t } = useTranslator();
  // Taken from the store and not from the groups, which are also empty when a search matches
  // nothing. The two cases offer different ways out: getting a plugin, or clearing the search.
  const isEmpty = useAppStore((state) => state.plugins.length === 0);
  const currentProjectPath = useAppStore((state) => state.workspace?.path);
  const { projects, services } = useSurroundings();

  if (isEmpty) {
    return (
      <EmptyState
        title={t('plugins.empty')}
        action={
          <div className="market-empty-actions">
            <Button variant="primary" onClick={() => usePluginsView.setState({ tab: 'market' })}>
              {t('plugins.browseMarket')}
            </Button>
            <Button onClick={loadDevPlugin}>{t('plugins.loadDev')}</Button>
            <Button onClick={() => openDialog({ kind: 'templates' })}>
              {t('plugins.newFromTemplate')}
            </Button>
          </div>
        }
      />
    );
  }
  // Reached only with plugins installed, so the search is what left nothing over.
  if (installedGroups.length === 0) {
    return (
      <EmptyState
        title={t('plugins.noMatches')}
        action={
          <Button onClick={() => usePluginsView.setState({ installedQuery: '' })}>
            {t('plugins.clearSearch')}
          </Button>
        }
      />
    );
  }
  return installedGroups.map(({ group, labelKey, members }) => (
    <section key={group} className="plugins-group">
      <h3>
        {t(labelKey)} <span>{members.length}</span>
      </h3>
      <ul aria-label={t(labelKey)}>
        {members.map((plugin) => (
          <PluginRow
            key={plugin.id}
            plugin={plugin}
            services={services.filter(({ pluginId }) => pluginId === plugin.id)}
            projects={projects}
            currentProjectPath={currentProjectPath}
          />
        ))}
      </ul>
    </section>
  ));
}
