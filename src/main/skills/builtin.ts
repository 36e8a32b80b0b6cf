import { join } from 'node:path';
import type { SkillDocument } from '#main/contributions';
import { pathIsWithin, readProjectFile, readRegularFile } from '#node/files';
import { parseFrontMatter } from '#shared/documents';
import { record } from '#shared/values';

interface Project {
  workspacePath?: string;
  /** The folders of the loaded plugins. */
  pluginPaths: string[];
}

/** The skills that come with the application. */
export interface BuiltinSkills {
  /** Those on offer in a project; some only to who writes plugins there. */
  list(project: Project): Promise<{ id: string; name: string; description?: string }[]>;
  /** The document of a built-in skill; null where none has this id. */
  load(id: string): Promise<SkillDocument | null>;
}

const PLUGIN_DEV_SKILL_ID = 'wexa-desktop/plugin-development';

/** By id, in the order in which they are offered. */
const DOCUMENTS = new Map([
  ['wexa-desktop/tessary', 'tessary.md'],
  ['wexa-desktop/imagegen', 'image-generation.md'],
  [PLUGIN_DEV_SKILL_ID, 'plugin-development.md'],
]);

const MAX_BYTES = 1024 * 1024;

async function hasPluginManifest(folder: string): Promise<boolean> {
  try {
    const { bytes } = await readProjectFile(folder, join(folder, 'manifest.json'), MAX_BYTES);
    const manifest = record(JSON.parse(bytes.toString()));
    return typeof manifest?.schemaVersion === 'number' && typeof manifest.main === 'string';
  } catch {
    return false;
  }
}

/** Whether the project is a plugin, or holds one that is loaded. */
const isPluginWorkspace = async ({ workspacePath, pluginPaths }: Project) =>
  workspacePath !== undefined &&
  (pluginPaths.some((path) => pathIsWithin(workspacePath, path)) ||
    (await hasPluginManifest(workspacePath)));

/** `folder` holds their documents. One that is missing, or says nothing, is not offered. */
export function createBuiltinSkills(folder: string): BuiltinSkills {
  async function load(id: string) {
    const file = DOCUMENTS.get(id);
    if (!file) return null;
    const location = join(folder, file);
    const found = await readRegularFile(location, MAX_BYTES).catch(() => undefined);
    const { fields, body } = parseFrontMatter(found?.bytes.toString() ?? '');
    const name = fields.get('name') ?? id;
    return body ? { id, name, description: fields.get('description'), body, location } : null;
  }

  return {
    async list(project) {
      const forPlugins = await isPluginWorkspace(project);
      const ids = [...DOCUMENTS.keys()].filter((id) => forPlugins || id !== PLUGIN_DEV_SKILL_ID);
      const skills = await Promise.all(ids.map(load));
      return skills.flatMap((skill) => {
        if (!skill) return [];
        const { id, name, description } = skill;
        return { id, name, ...(description && { description }) };
      });
    },

    async load(id) {
      const skill = await load(id);
      if (!skill) return null;
      const { name, body, location } = skill;
      return { id, name, body, location };
    },
  };
}
