import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { Backends } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import { record } from '#shared/values';

export interface LegacyScheduleOptions {
  dataDir: string;
  backends: Backends;
  logger: Pick<Logger, 'app'>;
}

/** Hands the scheduled tasks that older versions kept in a file over to host-core. */
export function createLegacyScheduleImport({ dataDir, backends, logger }: LegacyScheduleOptions) {
  const scheduledPath = join(dataDir, 'scheduled-tasks.json');

  /** Never fails. A file that cannot be read or imported stays where it is, for the next start. */
  async function importLegacyScheduled(): Promise<void> {
    const host = backends.getHost();
    if (!host) return;
    try {
      const tasks: unknown = JSON.parse(await readFile(scheduledPath, 'utf8'));
      if (Array.isArray(tasks) && tasks.length > 0) {
        const { imported } = await host.call('scheduled.import', { tasks });
        const data = { imported, total: tasks.length };
        logger.app('persistence', 'info', 'legacy scheduled tasks imported', { data });
      }
      await rename(scheduledPath, `${scheduledPath}.imported.bak`);
    } catch (error) {
      if (record(error)?.code === 'ENOENT') return;
      const data = messageOf(error);
      logger.app('persistence', 'warn', 'legacy scheduled import failed', { data });
    }
  }

  return { importLegacyScheduled };
}
