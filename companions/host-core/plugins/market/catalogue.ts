import { compareVersions, validate } from 'compare-versions';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { MarketPluginVersion } from '#shared/host';
import { PLUGIN_ID_PATTERN } from '#shared/plugins';
import { recordsOf } from '#shared/values';

const text = z.string().max(500).optional().catch(undefined);
const longText = z.string().max(200_000).optional().catch(undefined);
const link = z
  .url({ protocol: /^https?$/ })
  .optional()
  .catch(undefined);
const texts = z.array(z.string().max(200)).max(100).catch([]);

const version = z.object({
  version: z.string().max(100).refine(validate),
  publishedAt: text,
  sizeBytes: z.number().int().positive().optional().catch(undefined),
  /** Without it, the package is not there yet: none is taken unchecked. */
  shasum: z
    .string()
    .regex(/^[0-9a-f]{64}$/i)
    .transform((digits) => digits.toLowerCase())
    .optional()
    .catch(undefined),
  /** Absolute, or relative to the catalogue. */
  url: text,
  yanked: z.boolean().optional().catch(undefined),
  yankedReason: text,
  changelog: longText,
  permissions: texts,
  provenance: z
    .object({ sourceRepository: link, sourceCommit: text, builder: text })
    .optional()
    .catch(undefined),
}) satisfies z.ZodType<MarketPluginVersion>;

const plugin = z.object({
  id: z.string().max(200).regex(PLUGIN_ID_PATTERN),
  name: z.string().trim().min(1).max(200),
  author: z.string().max(200).catch(''),
  description: z.string().max(2000).catch(''),
  downloads: z.number().int().min(0).optional().catch(undefined),
  categories: texts,
  verified: z.boolean().catch(false),
  homepage: link,
  repository: link,
  readmeMarkdown: longText,
  safetyNotes: longText,
});

/** A plugin as the catalogue has it, with at least one version, the newest first. */
export type CataloguePlugin = z.output<typeof plugin> & {
  versions: [MarketPluginVersion, ...MarketPluginVersion[]];
};

export const isInstallable = ({ url, shasum, yanked }: MarketPluginVersion): boolean =>
  Boolean(url && shasum && !yanked);

/** The version that is offered: the newest that can be installed, or else the newest. */
export const offeredVersion = ({ versions }: CataloguePlugin): MarketPluginVersion =>
  versions.find((entry) => isInstallable(entry) && !entry.version.includes('-')) ??
  versions.find(isInstallable) ??
  versions[0];

/** Reads "catalog.json". Entries that are no good are left out; of two alike, the first stays. */
export function parseCatalogue(json: string): Map<string, CataloguePlugin> {
  let entries: unknown;
  try {
    ({ plugins: entries } = JSON.parse(json));
  } catch {
    throw new CodedError('PLUGIN_MARKET_INVALID', 'the catalogue is not valid JSON');
  }
  if (!Array.isArray(entries)) {
    throw new CodedError('PLUGIN_MARKET_INVALID', 'the catalogue has no list of plugins');
  }
  const plugins = new Map<string, CataloguePlugin>();
  for (const entry of recordsOf(entries)) {
    const { data } = plugin.safeParse(entry);
    const [newest, ...older] = recordsOf(entry.versions)
      .flatMap((candidate) => version.safeParse(candidate).data ?? [])
      .sort((left, right) => compareVersions(right.version, left.version));
    if (data && newest && !plugins.has(data.id)) {
      plugins.set(data.id, { ...data, versions: [newest, ...older] });
    }
  }
  return plugins;
}
