/*
 * Holds a parsed manifest against the plugin's folder and yields a finding wherever the two don't
 * fit. contentFindings takes the id, main module, icon and panel first, then hands over to the
 * helpers for views, skills and themes. A problem doesn't end the run, so an author hears of
 * everything at once. The findings come lazily: files are looked at while the caller iterates, and
 * nothing is written.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  isExternalThemeAssetPath,
  normalizeThemeAssetPath,
  PLUGIN_ID_PATTERN,
  PLUGIN_VIEW_ICONS,
  type PluginManifest,
  relativePathError,
} from '#shared/plugins';
import { stringOf, trimmed } from '#shared/values';
import { fileExists } from './files.ts';
import { error, type Finding, warning } from './findings.ts';

/**
 * Just the presence of an error counts here; the callers word their own messages.
 */
const isEscapingPath = (path: string) => relativePathError(path, '') !== undefined;

const isViewIcon = (icon: unknown) => PLUGIN_VIEW_ICONS.some((known) => known === icon);

/** The documents of a plugin's skills, below its folder. */
export const skillPaths = ({ contributes }: PluginManifest): string[] =>
  (contributes?.skills ?? []).map((skill) => (typeof skill === 'string' ? skill : skill.path));

async function* viewFindings(
  dir: string,
  { contributes }: PluginManifest,
): AsyncGenerator<Finding> {
  // A view gets at most one finding. The path is judged before the disk is touched, and the icon
  // only once the entry exists: a missing "view.html" with an unknown icon yields "view.missing"
  // alone.
  for (const { id, entry, icon } of contributes?.views ?? []) {
    if (isEscapingPath(entry)) {
      const message = `contributes.views entry "${entry}" must be relative and must not contain ".."`;
      yield error('view.escapes', message);
    } else if (!(await fileExists(join(dir, entry)))) {
      yield error('view.missing', `view entry "${entry}" does not exist`);
    } else if (icon && !isViewIcon(icon)) {
      const message = `view "${id}" names icon "${stringOf(icon)}", which is not a known token, so it renders as a letter tile`;
      yield warning('view.unknown-icon', message);
    }
  }
}

/**
 * Gives the first problem of a skill only. The order matters: readFile would throw for a missing
 * file, so existence is settled before the text is read.
 */
async function skillFinding(dir: string, path: string): Promise<Finding | undefined> {
  if (isEscapingPath(path)) {
    const message = `contributes.skills path "${path}" must be relative and must not contain ".."`;
    return error('skill.escapes', message);
  }
  const file = join(dir, path);
  if (!(await fileExists(file))) {
    return error('skill.missing', `skill file "${path}" does not exist`);
  }
  const text = await readFile(file, 'utf8');
  if (text.trim() === '') return error('skill.empty', `skill file "${path}" is empty`);
  if (/^\uFEFF?---[ \t]*\r?\n/.test(text)) return undefined;
  const message = `skill "${path}" has no "name"/"description" front matter, so the agent gets no summary of when to apply it`;
  return warning('skill.no-frontmatter', message);
}

function* themeFindings({ contributes }: PluginManifest): Generator<Finding> {
  for (const { id, assets = [] } of contributes?.themes ?? []) {
    for (const asset of assets) {
      const path = normalizeThemeAssetPath(asset);
      // Empty and external paths are passed over. What is left, such as "./stars.png", points into
      // the package and is an error.
      if (path === '' || isExternalThemeAssetPath(path)) continue;
      const message = `contributes.themes "${id}" asset "${asset}" must be an absolute image or font path: the installer rejects package-relative assets. Ship the bytes inside wexa.plugin.getDataPath() and reference them by absolute path, or register them at runtime with wexa.themes.upsert`;
      yield error('theme.asset-package-relative', message);
    }
  }
}

/** Whether the plugin has a proper name, and everything that its manifest speaks of. */
export async function* contentFindings(
  dir: string,
  manifest: PluginManifest,
): AsyncGenerator<Finding> {
  const { id, main, icon, ui } = manifest;
  if (!PLUGIN_ID_PATTERN.test(id)) {
    const message = `manifest.id "${id}" must be a lowercase dotted id such as "acme.notes" (${PLUGIN_ID_PATTERN.source})`;
    yield error('manifest.invalid-id', message);
  }
  if (!(await fileExists(join(dir, main)))) {
    yield error('main.missing', `manifest.main "${main}" does not exist`);
  }
  // A blank icon counts as none and yields nothing.
  if (typeof icon === 'string' && trimmed(icon)) {
    // A path that leads out, such as "../icon.png", is reported like a missing file, and the disk
    // isn't asked about it.
    if (isEscapingPath(icon) || !(await fileExists(join(dir, icon)))) {
      const message = `manifest.icon "${icon}" does not exist in the plugin directory, so the host shows a letter tile`;
      yield warning('icon.missing', message);
    }
  }
  if (ui?.panel && !(await fileExists(join(dir, ui.panel)))) {
    yield error('panel.missing', `ui.panel "${ui.panel}" does not exist`);
  }
  yield* viewFindings(dir, manifest);
  // One after the other, so that the findings keep the manifest's order.
  for (const path of skillPaths(manifest)) {
    const finding = await skillFinding(dir, path);
    if (finding) yield finding;
  }
  yield* themeFindings(manifest);
}
