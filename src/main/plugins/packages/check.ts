/*
 * Judges a plugin's folder by the rules for its package. inspect reads the manifest first and
 * stops there if that fails, since every later step depends on it. Otherwise it gathers the
 * findings about content, permissions, the files to be packed and the program's text in one list,
 * and then parts them into errors and warnings. It hands out the selected files together with the
 * result, so that a caller can go on with the very files that were judged; check gives the result
 * alone.
 */
import { readFile } from 'node:fs/promises';
import { join, relative, resolve, sep } from 'node:path';
import { readRegularFile } from '#node/files';
import { messageOf } from '#shared/errors';
import { createPackageNameCheck, type PluginManifest, validateManifest } from '#shared/plugins';
import { withoutMark } from '#shared/values';
import { contentFindings, skillPaths } from './check-content.ts';
import { apiFindings, permissionFindings } from './check-permissions.ts';
import {
  fileExists,
  MAX_PACKAGE_BYTES,
  MAX_PACKAGE_FILES,
  type PackageSelection,
  type PluginFolder,
  selectPackageFiles,
  walkPluginDir,
} from './files.ts';
import { error, type Finding, type PluginDiagnostic, warning } from './findings.ts';

/**
 * When the manifest can't be used, there is exactly one error, and both counts are 0.
 */
export interface PluginCheckResult {
  /** Whether it can be packed. */
  ok: boolean;
  /**
   * Absolute, also when the check was asked for a relative folder.
   */
  dir: string;
  /** Missing when it can't be read. */
  manifest?: PluginManifest;
  errors: PluginDiagnostic[];
  /**
   * These never keep a plugin from being packed: "ok" depends on the errors alone.
   */
  warnings: PluginDiagnostic[];
  /** Of what would be packed. */
  fileCount: number;
  totalBytes: number;
}

async function readManifest(
  dir: string,
): Promise<{ manifest: PluginManifest } | { fault: Finding }> {
  const path = join(dir, 'manifest.json');
  // False stands for a missing file as well as for one that can't be read. The test below is on
  // the type because an empty file gives "", which is falsy but belongs with the invalid JSON.
  const text = (await fileExists(path)) && (await readFile(path, 'utf8').catch(() => false));
  if (typeof text !== 'string') {
    return { fault: error('manifest.missing', 'manifest.json is missing') };
  }
  let content: unknown;
  try {
    content = JSON.parse(withoutMark(text));
  } catch (cause) {
    const message = `manifest.json is not valid JSON: ${messageOf(cause)}`;
    return { fault: error('manifest.invalid-json', message) };
  }
  // Parsing proves only the syntax; a manifest with "version": 1 is refused here.
  const checked = validateManifest(content);
  return checked.ok ? checked : { fault: error('manifest.invalid', checked.error) };
}

const pathOf = ({ path }: { path: string }) => path;

/** Files that the plugin can't do without, and that lie where nothing is packed. */
function missedFiles(
  { dir, manifest }: { dir: string; manifest: PluginManifest },
  { files }: PluginFolder,
  selection: PackageSelection,
): string[] {
  // Single paths and lists are mixed below. An absent part becomes an empty list, which flat()
  // makes vanish.
  const { main, ui, contributes } = manifest;
  const needed = [
    main,
    ui?.panel ?? [],
    (contributes?.views ?? []).map(({ entry }) => entry),
    skillPaths(manifest),
    contributes?.agentExtensions ?? [],
    (contributes?.themes ?? []).map(({ path }) => path),
  ].flat();
  // Brings each path to the form in which the walk names files: "./lib/../main.js" becomes
  // "main.js", and Windows separators become slashes.
  const paths = needed.map((path) => relative(dir, join(dir, path)).replaceAll(sep, '/'));
  // Compares the file objects, not their paths, so the selection has to hold the same objects as
  // the folder.
  const packed = new Set(selection.files);
  // Only files that the walk found can be missed; those that don't exist are told of by the
  // content findings. With "dist/main.js" as the program, the file is found but not selected, and
  // so it is named.
  return files.filter((file) => paths.includes(file.path) && !packed.has(file)).map(pathOf);
}

function* packageFindings(
  plugin: { dir: string; manifest: PluginManifest },
  folder: PluginFolder,
  selection: PackageSelection,
): Generator<Finding> {
  const { symlinks, truncated } = folder;
  const { totalBytes, skippedSecrets } = selection;
  if (symlinks.length > 0) {
    // Five names are enough to find the cause and keep the message short.
    const links = symlinks.slice(0, 5).join(', ');
    yield error('package.symlink', `symlinks are not allowed in a plugin package: ${links}`);
  }
  if (truncated) {
    const message = `a plugin package may contain at most ${MAX_PACKAGE_FILES} files`;
    yield error('package.too-many-files', message);
  }
  // Counts only what was selected, and a package of exactly the limit is allowed.
  if (totalBytes > MAX_PACKAGE_BYTES) {
    yield error('package.too-large', 'a plugin package may not exceed 50MB');
  }
  if (skippedSecrets.length > 0) {
    const message = `credential files are left out of the package: ${skippedSecrets.join(', ')}`;
    yield warning('package.secret-skipped', message);
  }
  // The installer would refuse it.
  const misnamed = selection.files.map(pathOf).map(createPackageNameCheck()).find(Boolean);
  // Names the first bad path only, as find stops there.
  if (misnamed) yield error('package.file-name', misnamed);
  const missed = missedFiles(plugin, folder, selection);
  if (missed.length > 0) {
    const message = `the manifest names files that are never packaged, as nothing below "dist/" is: ${missed.join(', ')}`;
    yield error('package.file-missed', message);
  }
}

/**
 * Lists are judged by their length because an empty one is truthy: { "skills": [] } contributes
 * nothing.
 */
const counts = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value));

/** A check with the files that it was made for. */
export async function inspect(
  folder: string,
): Promise<{ result: PluginCheckResult; selection?: PackageSelection }> {
  const dir = resolve(folder);
  const read = await readManifest(dir);
  if ('fault' in read) {
    const errors = [read.fault.diagnostic];
    return { result: { ok: false, dir, errors, warnings: [], fileCount: 0, totalBytes: 0 } };
  }

  const { manifest } = read;
  const findings: Finding[] = [];
  // These findings wait for the disk, unlike the others, which can be spread at once.
  for await (const finding of contentFindings(dir, manifest)) findings.push(finding);
  findings.push(...permissionFindings(manifest));
  const found = await walkPluginDir(dir);
  const selection = selectPackageFiles(found.files);
  findings.push(...packageFindings({ dir, manifest }, found, selection));
  const program = join(dir, manifest.main);
  // The program may be missing or no regular file. The failure is swallowed because
  // contentFindings reports a missing program; apiFindings then gets an empty text and says
  // nothing.
  const code = await readRegularFile(program, MAX_PACKAGE_BYTES).catch(() => undefined);
  findings.push(...apiFindings(manifest, code?.bytes.toString() ?? ''));
  if (!Object.values(manifest.contributes ?? {}).some(counts)) {
    const message = 'the manifest contributes nothing, so the plugin has no visible effect';
    findings.push(warning('contributes.empty', message));
  }

  // Filtering keeps the order in which the findings were made, so the same folder gives the same
  // report.
  const ofKind = (kind: Finding['kind']) =>
    findings.filter((finding) => finding.kind === kind).map(({ diagnostic }) => diagnostic);
  const errors = ofKind('error');
  const result = {
    ok: errors.length === 0,
    dir,
    manifest,
    errors,
    warnings: ofKind('warning'),
    fileCount: selection.files.length,
    totalBytes: selection.totalBytes,
  };
  return { result, selection };
}

/** Looks at a plugin's folder as its package will be judged. What is wrong is in the answer. */
export const check = async (dir: string): Promise<PluginCheckResult> => (await inspect(dir)).result;
