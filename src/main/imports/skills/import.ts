/*
 * Finds the skills of other tools and hands the chosen ones to the host. `scan` leaves its drafts
 * in `latest`, and `run` looks selections up there, so a scan has to come first. A draft's `root`
 * is held back from the answer of `scan` and used again by `run` as the path to import.
 */
import { homedir } from 'node:os';
import type { Logger } from '#main/log';
import { stableCode } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { ImportCounts, RequestAnswer } from '#shared/ipc';
import { LatestScan } from '../latest-scan.ts';
import { type SkillDraft, scanExternalSkills } from './scan.ts';

export interface SkillImportOptions {
  logger: Pick<Logger, 'app'>;
  home?: string;
}

/** Takes over the skills that other tools keep. */
export function createSkillImport({ logger, home = homedir() }: SkillImportOptions) {
  const latest = new LatestScan<SkillDraft>('skill', 'plugin', logger);

  return {
    /** Without host-core, nothing counts as known. */
    async scan(
      host: HostClient | null,
      projectPath?: string,
    ): Promise<RequestAnswer<'skillImportScan'>> {
      const { items, problems } = await scanExternalSkills(home, projectPath);
      const own = await host?.call('skills.list').catch(() => undefined);
      // A failed call leaves `own` undefined just as a missing host does, and the set is then
      // empty.
      const known = new Set(own?.skills.map(({ id }) => id));
      const skills = latest.replace(items).map(({ root: _, ...skill }) => ({
        ...skill,
        ...(known.has(skill.externalId) && { isKnown: true as const }),
      }));
      return { skills, problems };
    },

    run(host: HostClient, selections: unknown, mode: 'copy' | 'link'): Promise<ImportCounts> {
      return latest.run(selections, {
        nameOf: ({ name }) => name,
        async take({ externalId: id, root: path, name, description, shape }) {
          const skill = { path, id, name, description, shape, mode, level: 'global' as const };
          try {
            await host.call('skills.import', skill);
            return true;
          } catch (error) {
            // The host already has this id: `false` marks the skill as skipped. Other errors go on
            // to `latest.run`.
            if (stableCode(error) === 'CONFLICT') return false;
            throw error;
          }
        },
      });
    },
  };
}
