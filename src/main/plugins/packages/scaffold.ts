import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { PLUGIN_ID_PATTERN } from '#shared/plugins';
import { readme, skillDoc } from './templates/documents.ts';
import {
  isTemplateName,
  PANEL_PATH,
  skillPath,
  TEMPLATE_NAMES,
  TEMPLATES,
  type TemplateFeatures,
  type TemplateName,
  type TemplateValues,
} from './templates/features.ts';
import { mainJs } from './templates/main-module.ts';
import { manifestJson } from './templates/manifest.ts';
import { panelHtml } from './templates/panel-page.ts';

export interface ScaffoldRequest {
  dir: string;
  template: string;
  /** The id, the name and the version follow from the folder when they are missing. */
  id?: string;
  name?: string;
  version?: string;
}

export interface ScaffoldResult {
  dir: string;
  id: string;
  name: string;
  template: TemplateName;
  /** The new files, below `dir`. */
  files: string[];
}

/** A text as the beginning of commands and file names. */
export const slugify = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'plugin';

const titleCase = (slug: string) =>
  slug
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

async function isEmptyDir(dir: string): Promise<boolean> {
  const names = await readdir(dir).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  return names.every((name) => name === '.DS_Store');
}

/** The files of a new plugin in the order in which they are written. */
export function templateFiles(
  template: TemplateName,
  values: TemplateValues,
): [path: string, text: string][] {
  const features: TemplateFeatures = TEMPLATES[template];
  return [
    ['manifest.json', manifestJson(template, values)],
    ['main.js', mainJs(template, values)],
    ...(features.panel ? [[PANEL_PATH, panelHtml(values)] as [string, string]] : []),
    ...(features.skill ? [[skillPath(values), skillDoc(values)] as [string, string]] : []),
    ['README.md', readme(template, values, features)],
  ];
}

/** Writes a new plugin that works into an empty folder. */
export async function scaffold(request: ScaffoldRequest): Promise<ScaffoldResult> {
  const { template } = request;
  if (!isTemplateName(template)) {
    const names = TEMPLATE_NAMES.join(', ');
    throw new Error(`unknown template "${template}" (expected one of: ${names})`);
  }
  const dir = resolve(request.dir);
  if (!(await isEmptyDir(dir))) throw new Error(`directory is not empty: ${dir}`);

  const slug = slugify(dir.split(sep).findLast(Boolean) ?? '');
  const id = (request.id ?? `local.${slug}`).trim();
  if (!PLUGIN_ID_PATTERN.test(id)) {
    throw new Error(`plugin id "${id}" must match ${PLUGIN_ID_PATTERN.source}`);
  }
  const name = request.name?.trim() || titleCase(slug);
  const version = request.version?.trim() || '0.1.0';
  const files = templateFiles(template, { id, name, version, slug });
  for (const [path, text] of files) {
    const target = join(dir, path);
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, text);
  }
  return { dir, id, name, template, files: files.map(([path]) => path) };
}
