/*
 * Serves the `skills.*` methods on top of an item folder, which pairs the skill documents with the
 * user's choices about them, such as whether one is enabled and for which scope. Handlers turn
 * their parameters into a place and an id, let the folder do the work and answer with the skill
 * without its body. Name and description live in the front matter of the document, so creating or
 * updating a skill means rewriting that text.
 */
import { basename, dirname } from 'node:path';
import * as z from 'zod';
import { MAX_SKILL_DOCUMENT_BYTES } from '#shared/catalogues';
import { changeFrontMatter, parseFrontMatter, skillSlug } from '#shared/documents';
import type { ExtensionMethods, UserSkill } from '#shared/host';
import type { Core } from '../core.ts';
import { createChoices } from '../items/choices.ts';
import { createDocuments } from '../items/documents.ts';
import { createItemFolder, type Item } from '../items/folder.ts';
import {
  enabling,
  inProject,
  itemAt,
  moving,
  placed,
  placeOf,
  scope,
  scoping,
} from '../items/params.ts';
import { accept, invalidParams, type TaskHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText } from '../server/params.ts';

const DOCUMENT = 'SKILL.md';

type SkillMethods = Extract<keyof ExtensionMethods, `skills.${string}`>;

interface Content {
  name: string;
  description?: string;
  source?: 'imported';
  body: string;
}

/**
 * The limit counts UTF-8 bytes and not characters, so a letter such as "é" takes two.
 */
const body = filledText.refine((text) => Buffer.byteLength(text) <= MAX_SKILL_DOCUMENT_BYTES, {
  message: `longer than ${MAX_SKILL_DOCUMENT_BYTES} bytes`,
});
const input = {
  name: filledText,
  /** Markets have skills without one. */
  description: z.string(),
  body,
  enabled: z.boolean().optional(),
  scope: scope.optional(),
  ...placed,
};
const newSkill = z.object({ ...input, id: id.optional() });
const changedSkill = z.object(input).partial();

/**
 * Takes the body out, so that lists stay small. Only `skills.read` sends it, next to these facts.
 */
const facts = ({ body: _, ...skill }: Item<Content>): UserSkill => skill;

/** The user's skills: a folder with a "SKILL.md" for each, or a single document. */
export function createSkills(core: Core, agentsFolder: string): TaskHandlers<SkillMethods> {
  const skills = createItemFolder<Content>({
    name: 'skill',
    documents: createDocuments(
      { folder: 'skills', ending: '.md', nameInFolder: DOCUMENT },
      agentsFolder,
    ),
    choices: createChoices(core, 'skill'),
    // A document with nothing below its head yields undefined instead of a skill. Without a name
    // in the head the id serves as one, and an empty description is left out.
    read({ id: skillId, text }, { source }) {
      const { fields, body: own } = parseFrontMatter(text);
      if (!own) return undefined;
      const description = fields.get('description');
      return {
        name: fields.get('name') ?? skillId,
        ...(description && { description }),
        ...(source && { source }),
        body: own,
      };
    },
  });

  /** The one that a prompt in the project would get, or else one that is switched off. */
  async function anywhere(skillId: string, projectPath: string | null) {
    // The order decides which of several skills with one id is found: first an active one, then
    // one of the project itself, and last the one at the place without a level.
    const active = await skills.active(projectPath);
    return (
      active.find((skill) => skill.id === skillId) ??
      (projectPath ? await skills.find(skillId, { level: 'project', projectPath }) : undefined) ??
      (await skills.find(skillId, {}))
    );
  }

  return {
    'skills.list': accept(z.object(placed), async (params) => ({
      skills: (await skills.list(placeOf(params))).map(facts),
    })),
    'skills.active': accept(inProject, async ({ projectPath }) => ({
      skills: (await skills.active(projectPath ?? null)).map(facts),
    })),
    'skills.read': accept(itemAt, async (params) => {
      // A level names one exact place. Without it the search goes through several.
      const found = params.level
        ? await skills.find(params.id, placeOf(params))
        : await anywhere(params.id, params.projectPath ?? null);
      return found ? { skill: facts(found), body: found.body } : {};
    }),
    'skills.create': accept(z.object({ skill: newSkill }), async ({ skill }) => {
      const { name, description, enabled, scope: chosen } = skill;
      // A given id is used as it is. Only a slug made from the name can be empty, as for "!!!",
      // and then there is nothing to call the document by.
      const skillId = skill.id ?? skillSlug(name);
      if (!skillId) throw invalidParams('skill.name', 'has neither a letter nor a digit');
      const text = changeFrontMatter('', { name, description }, skill.body);
      const choice = { enabled, scope: chosen };
      return { skill: facts(await skills.create(skillId, text, placeOf(skill), choice)) };
    }),
    'skills.update': accept(z.object({ id, skill: changedSkill }), async (params) => {
      const { name, description, body: text, enabled, scope: chosen, ...where } = params.skill;
      // An empty description is a change and gets written; only undefined leaves the old one.
      const changes = { ...(name && { name }), ...(description !== undefined && { description }) };
      // The new text is made from the stored document, so a change of the name alone hands the
      // present body back in. `enabled` and `scope` are not part of the text and travel as a
      // choice.
      const changed = await skills.change(
        params.id,
        placeOf(where),
        (document) =>
          changeFrontMatter(document.text, changes, text ?? parseFrontMatter(document.text).body),
        { enabled, scope: chosen },
      );
      return { skill: facts(changed) };
    }),
    'skills.import': accept(
      z.object({
        path: filledText,
        shape: z.enum(['file', 'dir']).optional(),
        mode: z.enum(['copy', 'link']).default('copy'),
        id: optionalText,
        name: optionalText,
        description: optionalText,
        ...placed,
      }),
      async (params) => {
        const { path, mode } = params;
        const place = placeOf(params);
        // A skill is called after its folder: "/a/pdf/SKILL.md" gives "/a/pdf" and so "pdf".
        const named = basename(path) === DOCUMENT ? dirname(path) : path;
        // Only the last ending goes: "notes.v2.md" becomes "notes.v2".
        const fallback = basename(named).replace(/\.[^.]*$/, '');
        // Unlike `skills.create`, an import does not fail for want of a usable name. An empty slug
        // becomes "skill".
        const skillId = params.id ?? (skillSlug(params.name ?? fallback) || 'skill');
        const choice = { source: 'imported' } as const;
        const skill = await skills.take(path, skillId, place, { how: mode, choice });
        const { name, description } = params;
        // A link's document belongs to somebody else.
        if (mode === 'link' || !(name || description)) return { skill: facts(skill) };
        // The skill has to be taken in before its head can be completed, as `change` works on the
        // document stored at this place.
        return {
          skill: facts(
            await skills.change(skillId, place, ({ text }) => {
              const { fields, body: own } = parseFrontMatter(text);
              // What the document says of itself wins; the name and description of the request
              // only fill gaps.
              const missing = {
                ...(name && !fields.has('name') && { name }),
                ...(description && !fields.has('description') && { description }),
              };
              // With no gap to fill the text is returned untouched, so its head keeps its exact
              // form.
              return Object.keys(missing).length > 0 ? changeFrontMatter(text, missing, own) : text;
            }),
          ),
        };
      },
    ),
    'skills.remove': accept(itemAt, async (params) => ({
      ok: await skills.remove(params.id, placeOf(params)),
    })),
    'skills.setEnabled': accept(enabling, async ({ id: skillId, enabled, ...where }) => ({
      skill: facts(await skills.choose(skillId, placeOf(where), { enabled })),
    })),
    'skills.setScope': accept(scoping, async ({ id: skillId, scope: chosen }) => ({
      skill: facts(await skills.choose(skillId, {}, { scope: chosen })),
    })),
    'skills.transfer': accept(moving, async ({ id: skillId, from, to }) => ({
      skill: facts(await skills.move(skillId, from, to)),
    })),
  };
}
