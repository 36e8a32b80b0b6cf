import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { win32 } from 'node:path';
import { createInOrder } from '#main/core';
import type { Logger } from '#main/log';
import { withAllMessages } from '#main/sessions';
import type { HostClient } from '#shared/host';
import type { ImportCounts, ImportSessionSummary, ImportSource } from '#shared/ipc';
import { findProviderModel, isTessaryProvider, type ProviderRow } from '#shared/models';
import { LatestScan } from '../latest-scan.ts';
import { createClaudeCodeImporter } from './claude-code.ts';
import { createCodexImporter } from './codex.ts';
import type { ImportCandidate, ImportedSession, SessionImporter, ToIso } from './importer.ts';
import { createOpenCodeImporter } from './opencode.ts';
import { createWexaImporter } from './wexa.ts';

export interface SessionImportOptions {
  logger: Pick<Logger, 'app'>;
  home?: string;
}

/** The latest time that can be stored. That of a tool that counts microseconds would be later. */
const LATEST = Date.UTC(9999, 11, 31);

function createToIso(logger: Pick<Logger, 'app'>): ToIso {
  return (value, fallback) => {
    const isTime = typeof value === 'string' || typeof value === 'number';
    const date = new Date(isTime ? value : Number.NaN);
    const time = date.getTime();
    if (time >= 0 && time <= LATEST) return date.toISOString();
    if (value !== undefined && value !== null) {
      logger.app('persistence', 'warn', 'session import timestamp invalid', {
        event: 'session.import.invalid_timestamp',
        data: { fallback: fallback ? 'provided' : 'import-time', value: String(value) },
      });
    }
    return fallback ?? new Date().toISOString();
  };
}

/**
 * The model of a chat where the desktop offers it, too. Without one, the session goes on with the
 * usual model: another tool's can't be asked here.
 */
function modelHere(
  { providerId, modelId }: Pick<ImportedSession, 'providerId' | 'modelId'>,
  providers: readonly ProviderRow[],
): Pick<ImportedSession, 'providerId' | 'modelId'> {
  const provider = providers.find(
    (one) =>
      isTessaryProvider(one) &&
      (!providerId || one.id === providerId) &&
      findProviderModel(one, modelId),
  );
  return provider && modelId ? { providerId: provider.id, modelId } : {};
}

const idOf = ({ source, externalId }: ImportCandidate) => `import-${source}-${externalId}`;

/** Chats are read side by side, while host-core stores those before them. */
const AT_ONCE = 4;
/** Of longer ones, only one is held at a time. */
const LONG_BYTES = 8 * 1024 * 1024;

/** Makes desktop sessions of the chats that other coding tools keep below the home folder. */
export function createSessionImport({ logger, home = homedir() }: SessionImportOptions) {
  const latest = new LatestScan<ImportCandidate>('session', 'session', logger);
  const inOrder = createInOrder<'long'>();
  const tools = { home, toIso: createToIso(logger) };
  const importers: SessionImporter[] = [
    createClaudeCodeImporter(tools),
    createOpenCodeImporter(tools),
    createCodexImporter(tools),
    createWexaImporter(tools),
  ];

  async function takeOver(
    host: () => HostClient,
    candidate: ImportCandidate,
    providers: readonly ProviderRow[],
  ): Promise<boolean> {
    const { source, title, projectPath, createdAt, updatedAt } = candidate;
    const importer = importers.find((one) => one.source === source);
    if (!importer) throw new Error(`unknown import source: ${source}`);
    const { messages, ...model } = await importer.convert(candidate);
    const session = {
      id: idOf(candidate),
      title,
      // The home may come from another system. What is relative there would be a folder of ours.
      ...(projectPath && win32.isAbsolute(projectPath) && { projectPath }),
      ...modelHere(model, providers),
      mode: 'agent' as const,
      createdAt,
      updatedAt,
    };
    const { imported } = await withAllMessages(host(), messages, (given) =>
      host().call('session.import', { session, ...given }),
    );
    return imported;
  }

  return {
    /**
     * Never fails: a tool whose files cannot be read has no chats. `known` has the ids of the sessions
     * that the desktop has.
     */
    async scan(known: ReadonlySet<string> = new Set()): Promise<{
      sessions: ImportSessionSummary[];
      truncated?: Partial<Record<ImportSource, number>>;
    }> {
      const truncated: Partial<Record<ImportSource, number>> = {};
      const found = await Promise.all(
        importers.map(async ({ source, scan }) => {
          const answer = await scan().catch(() => undefined);
          if (answer?.truncated) truncated[source] = answer.truncated;
          return answer?.sessions ?? [];
        }),
      );
      const newestFirst = found
        .flat()
        .sort((left, right) =>
          left.updatedAt === right.updatedAt ? 0 : left.updatedAt < right.updatedAt ? 1 : -1,
        );
      const sessions = latest.replace(newestFirst);
      return {
        sessions: sessions.map((candidate) => {
          const { filePath: _, ...summary } = candidate;
          return known.has(idOf(candidate)) ? { ...summary, isKnown: true } : summary;
        }),
        ...(Object.keys(truncated).length > 0 && { truncated }),
      };
    },

    /** Fails without host-core. It is asked for anew with each chat. */
    async run(host: () => HostClient, selections: unknown): Promise<ImportCounts> {
      const { providers } = await host().call('providers.list', { includeDisabled: false });
      return latest.run(selections, {
        atOnce: AT_ONCE,
        nameOf: ({ title }) => title,
        async take(candidate) {
          const { size } = await stat(candidate.filePath);
          const work = () => takeOver(host, candidate, providers);
          return size > LONG_BYTES ? inOrder('long', work) : work();
        },
      });
    },
  };
}
