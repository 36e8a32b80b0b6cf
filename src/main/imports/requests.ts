import type { Backends, IpcRegistrar, MainEvents } from '#main/core';
import type { Logger } from '#main/log';
import type { ImportCounts } from '#shared/ipc';
import { createModelConfigImport } from './models/import.ts';
import { createServerImport } from './servers/import.ts';
import { createSessionImport } from './sessions/import.ts';
import { createSkillImport } from './skills/import.ts';

export interface AgentImportIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Pick<Backends, 'host' | 'getHost'>;
  events: Pick<MainEvents, 'sessions' | 'plugins'>;
  logger: Pick<Logger, 'app'>;
  /** Hands the servers of the current project to the runtime anew. Never fails. */
  refreshUserMcp(): Promise<unknown>;
}

/** Registers the requests that take over what other coding tools have left. */
export function registerAgentImportIpc(options: AgentImportIpcOptions): void {
  const { registrar, backends, events, logger } = options;
  const { host, getHost } = backends;
  const sessions = createSessionImport({ logger });
  const models = createModelConfigImport({ logger });
  const skills = createSkillImport({ logger });
  const servers = createServerImport({ logger });

  /** Announces what is new. */
  async function announced(
    run: Promise<ImportCounts>,
    announce: () => Promise<void> | void,
  ): Promise<ImportCounts> {
    const counts = await run;
    if (counts.imported > 0) await announce();
    return counts;
  }

  registrar.handle('sessionImportScan', async () => {
    const known = await getHost()
      ?.call('session.list')
      .catch(() => undefined);
    return sessions.scan(new Set(known?.sessions.map(({ id }) => id)));
  });
  registrar.handle('sessionImportRun', (selections) =>
    announced(sessions.run(host, selections), () =>
      events.sessions.emit({ reason: 'import', isAnswered: true }),
    ),
  );

  registrar.handle('modelConfigImportScan', () => models.scan(getHost()));
  registrar.handle('modelConfigImportRun', (selections) => models.run(host(), selections));

  registrar.handle('skillImportScan', ({ projectPath } = {}) =>
    skills.scan(getHost(), projectPath),
  );
  registrar.handle('skillImportRun', ({ selections, mode }) =>
    announced(skills.run(host(), selections, mode === 'link' ? 'link' : 'copy'), () =>
      events.plugins.emit({ reason: 'skill' }),
    ),
  );

  registrar.handle('mcpImportScan', ({ projectPath } = {}) => servers.scan(getHost(), projectPath));
  registrar.handle('mcpImportRun', (selections) =>
    announced(servers.run(host(), selections), async () => {
      await options.refreshUserMcp();
      events.plugins.emit({ reason: 'mcp' });
    }),
  );
}
