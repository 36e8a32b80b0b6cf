import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cp, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { promisify } from 'node:util';
import type { PluginManifest } from '#shared/plugins';

/** Each plugin has its files in "package" and what the market says of it in "market.json". */
const SOURCES = join(import.meta.dirname, '../../companions/service/markets/plugins');
/** The command with which every author packs a plugin. */
const PACKER = join(import.meta.dirname, '../commands/wexa-plugin.mjs');

/** A version as "market.json" has it. All are made of the same files, with some changes. */
interface VersionSource {
  version: string;
  publishedAt: string;
  changelog?: string;
  /** The version was withdrawn, for this reason. */
  yankedReason?: string;
  /** Members of the manifest that were others then. */
  manifest?: Partial<PluginManifest>;
  /** Files that were not there yet. */
  without?: string[];
  /** The version has no package yet. */
  isAnnounced?: boolean;
  /** Its package is not the one whose hash is named. */
  isDamaged?: boolean;
}

interface MarketSource {
  versions: VersionSource[];
}

export interface PluginMarket {
  /** The content of "catalog.json". */
  catalogue: { schemaVersion: number; plugins: object[] };
  /** By the name of their file. */
  packages: Map<string, Buffer>;
}

const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'));
const run = promisify(execFile);

async function pack(folder: string, manifest: PluginManifest, without: string[]): Promise<Buffer> {
  const work = await mkdtemp(join(tmpdir(), 'tessary-market-'));
  try {
    const copy = join(work, 'plugin');
    await cp(folder, copy, { recursive: true });
    await Promise.all(without.map((path) => rm(join(copy, path))));
    await writeFile(join(copy, 'manifest.json'), JSON.stringify(manifest, null, 2));
    await run(process.execPath, [PACKER, 'pack', copy, '--out', work]);
    return await readFile(join(work, `${manifest.id}-${manifest.version}.wexaplug`));
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

/** Packs the plugins that come with the service, and lists them as a market does. */
export async function openPluginMarket(): Promise<PluginMarket> {
  const packages = new Map<string, Buffer>();

  async function publish(folder: string, latest: PluginManifest, source: VersionSource) {
    const { manifest: changes, without = [], isAnnounced, isDamaged, ...facts } = source;
    const { version, yankedReason } = facts;
    const manifest = { ...latest, ...changes, version };
    const entry = {
      ...facts,
      permissions: manifest.permissions ?? [],
      ...(yankedReason !== undefined && { yanked: true }),
    };
    if (isAnnounced) return entry;
    const bytes = await pack(folder, manifest, without);
    const name = `${manifest.id}-${version}.wexaplug`;
    const shasum = createHash('sha256').update(bytes).digest('hex');
    packages.set(name, isDamaged ? Buffer.concat([bytes, Buffer.from('?')]) : bytes);
    return { ...entry, url: `packages/${name}`, sizeBytes: bytes.length, shasum };
  }

  async function list(name: string) {
    const folder = join(SOURCES, name, 'package');
    const [{ versions, ...market }, manifest]: [MarketSource, PluginManifest] = await Promise.all([
      readJson(join(SOURCES, name, 'market.json')),
      readJson(join(folder, 'manifest.json')),
    ]);
    const { id, name: title, author, description } = manifest;
    const published = versions.map((version) => publish(folder, manifest, version));
    return {
      id,
      name: title,
      author,
      description,
      ...market,
      versions: await Promise.all(published),
    };
  }

  const plugins = await Promise.all((await readdir(SOURCES)).sort().map(list));
  return { catalogue: { schemaVersion: 1, plugins }, packages };
}
