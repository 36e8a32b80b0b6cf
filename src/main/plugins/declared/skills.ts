/*
 * Registers the skill documents that a plugin's manifest lists, and audits what was taken and what
 * was passed over. The returned function goes through the entries in order and reads each document
 * once up front, so that a missing, empty or oversized one is skipped instead of offered. A
 * contribution holds no body: its load callback reads the file again through the same helper and
 * turns the error codes into those its callers get. One bad entry does not stop the rest, but the
 * end of the plugin's run stops them all.
 */
import { join } from 'node:path';
import type { Contributions, SkillDocument } from '#main/contributions';
import { readProjectFile } from '#node/files';
import { parseFrontMatter } from '#shared/documents';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import { CONTRIBUTION_KINDS, type PluginSkillContribution, pluginSkillId } from '#shared/plugins';
import { cutText, record, stringOf, textOf, trimmed } from '#shared/values';
import { type Audit, createSkipped } from '../api/audit.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

const MAX_SKILL_BYTES = 128 * 1024;
const MAX_SKILL_DESCRIPTION_CHARS = 240;

/** "docs/Review Guide.md" is "review-guide". */
function skillIdFromPath(path: string): string {
  // Both separators split, so a path written with backslashes gives its file name on every
  // platform.
  const file = path.split(/[\\/]/).at(-1) ?? '';
  // Takes off the last extension alone: "a.b.md" leaves "a.b", which then becomes "a-b".
  const name = file.replace(/\.[^.]*$/, '').toLowerCase();
  // A run of other characters becomes a single hyphen, so at most one is left to strip at either
  // end. A name without usable characters, such as "???.md", ends up as "skill".
  return name.replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '') || 'skill';
}

function shorten(text: string): string {
  if (text.length <= MAX_SKILL_DESCRIPTION_CHARS) return text;
  // Asks for 239 characters, so that the ellipsis still fits within the limit of 240.
  return `${cutText(text, MAX_SKILL_DESCRIPTION_CHARS - 1).trimEnd()}…`;
}

/** Offers the agent the documents by which a plugin teaches it something. */
export function createSkillRegistration(options: { contributions: Contributions; audit: Audit }) {
  const { contributions, audit } = options;
  const skipped = createSkipped(audit, 'skills');
  const { permission, taken: MAX_SKILLS_PER_PLUGIN } = CONTRIBUTION_KINDS.skills;

  /** Fails with the code that says why there is no such skill. */
  async function read(run: LoadedPlugin, path: string) {
    const location = join(run.path, path);
    const found = await readProjectFile(run.path, location, MAX_SKILL_BYTES).catch((error) => {
      const code = stableCode(error) ?? record(error)?.code;
      // A path that leads out of the plugin's folder is reported just like a file that does not
      // exist; other errors become READ_FAILED.
      const isMissing = code === 'ENOENT' || code === 'PATH_OUTSIDE_WORKSPACE';
      throw new CodedError(isMissing ? 'NOT_FOUND' : 'READ_FAILED', messageOf(error));
    });
    if (!found.isWhole) throw new CodedError('TOO_LARGE', `${path} is too large`);
    const document = parseFrontMatter(found.bytes.toString());
    if (!document.body) throw new CodedError('EMPTY', `${path} says nothing`);
    return { location, ...document };
  }

  /** Documents change while their plugin runs, so each use reads anew. */
  async function loadSkillBody(
    run: LoadedPlugin,
    id: string,
    name: string,
    path: string,
  ): Promise<SkillDocument> {
    try {
      const { body, location } = await read(run, path);
      audit({ pluginId: run.id, api: 'plugin.skill.load', ok: true, skillId: id });
      return { id, name, body, location };
    } catch (error) {
      const code = stableCode(error);
      if (code === 'TOO_LARGE') {
        throw new CodedError('INVALID_ARGUMENT', `skill document too large: ${id}`);
      }
      if (code === 'EMPTY') {
        throw new CodedError('INVALID_ARGUMENT', `skill document is empty: ${id}`);
      }
      throw new CodedError('NOT_FOUND', `skill document missing: ${id}`);
    }
  }

  async function enter(run: LoadedPlugin, declared: PluginSkillContribution): Promise<void> {
    const path = declared.path.trim();
    const { fields } = await read(run, path);
    const skillId = trimmed(stringOf(declared.id)) ?? skillIdFromPath(path);
    const id = pluginSkillId(run.id, skillId);
    // Nothing is awaited between this check and the add below, so no other registration can take
    // the id in between.
    if (contributions.find('skills', id)) {
      throw new CodedError('DUPLICATE', `${id} is there already`);
    }
    const name = textOf(declared.name, fields.get('name')).trim() || skillId;
    const description = textOf(declared.description, fields.get('description'));
    // The plugin may have ended during the read; without this, a run that is over would still get
    // a contribution.
    run.ended.throwIfAborted();
    contributions.add('skills', run, {
      pluginId: run.id,
      id,
      name,
      description: shorten(description.trim()),
      load: () => loadSkillBody(run, id, name, path),
    });
  }

  return async function registerSkills(run: LoadedPlugin): Promise<void> {
    const declared = run.manifest.contributes?.skills ?? [];
    if (declared.length === 0) return;
    if (!run.permissions.has(permission)) {
      return skipped(run, 'PERMISSION_DENIED', { count: declared.length });
    }
    let count = 0;
    for (const entry of declared) {
      if (count === MAX_SKILLS_PER_PLUGIN) {
        skipped(run, 'LIMIT_EXCEEDED', { count: declared.length - MAX_SKILLS_PER_PLUGIN });
        break;
      }
      const skill = typeof entry === 'string' ? { path: entry } : entry;
      if (!skill.path.trim()) continue;
      try {
        await enter(run, skill);
        // Reached only when the entry was registered, so blank and failed entries do not use up
        // the limit.
        count += 1;
      } catch (error) {
        // An abort inside enter lands here as well. Checking first lets it end the whole
        // registration, instead of being audited as one skipped document.
        run.ended.throwIfAborted();
        skipped(run, stableCode(error) ?? 'READ_FAILED', { path: skill.path });
      }
    }
    if (count > 0) audit({ pluginId: run.id, api: 'plugin.skills.register', ok: true, count });
  };
}
