/*
 * Serves the `agents.*` methods for subagents that the user describes in Markdown documents.
 * `readSubagent` turns a document into settings and `writeSubagent` puts changes back into its
 * text; the item folder stores it and keeps the choices beside it. There is no level for single
 * projects here: documents live in one place, and a project matters only through the scope of an
 * item. For the built-in subagents only a choice is kept, in a collection of its own.
 */
import * as z from 'zod';
import {
  changeFrontMatter,
  MAX_SUBAGENT_DOCUMENT_BYTES,
  parseFrontMatter,
  subagentSlug,
} from '#shared/documents';
import type { ExtensionMethods, SubagentSettings, UserSubagent } from '#shared/host';
import { isActiveInProject } from '#shared/projects';
import type { ModelPin } from '#shared/sidecar';
import { INHERIT_TOOLS, MAX_SUBAGENT_MAX_TOKENS, parseSubagentDocument } from '#shared/subagents';
import type { Core } from '../core.ts';
import { createChoices } from '../items/choices.ts';
import { createDocuments } from '../items/documents.ts';
import { createItemFolder, type Item } from '../items/folder.ts';
import { inProject, scope, scoping } from '../items/params.ts';
import { accept, invalidParams, type TaskHandlers } from '../server/handlers.ts';
import { filledText, id } from '../server/params.ts';

type SubagentMethods = Extract<keyof ExtensionMethods, `agents.${string}`>;

interface Content extends SubagentSettings {
  name: string;
  description?: string;
  body: string;
}

const instructions = filledText.refine(
  (text) => Buffer.byteLength(text) <= MAX_SUBAGENT_DOCUMENT_BYTES,
  { message: `longer than ${MAX_SUBAGENT_DOCUMENT_BYTES} bytes` },
);
/**
 * A `maxTokens` of 0 is allowed on purpose: `writeSubagent` turns it into an empty field.
 */
const newSubagent = z.object({
  name: filledText,
  description: filledText,
  body: instructions,
  tools: z.array(filledText).optional(),
  model: z.string().optional(),
  fallbackModels: z.array(filledText).optional(),
  thinkingLevel: z.string().optional(),
  maxTokens: z.number().int().min(0).max(MAX_SUBAGENT_MAX_TOKENS).optional(),
  enabled: z.boolean().optional(),
  scope: scope.optional(),
});
/**
 * For updates: a field left out stays as it is in the document.
 */
const changedSubagent = newSubagent.partial();
const enabling = z.object({ id, enabled: z.boolean() });

/**
 * Gives "provider/model", the form in which clients send models too. Only the first slash is sure
 * to be the divider, as a model id may hold more of them.
 */
const pinOf = ({ providerId, modelId }: ModelPin) => `${providerId}/${modelId}`;

/** A document that no task can be given to is there all the same, so that it can be mended. */
function readSubagent(subagentId: string, text: string): Content {
  const { fields, body } = parseFrontMatter(text);
  // The document is parsed twice. The head and body are there in any case, while `definition` may
  // be missing, and then the settings are simply left out and `tools` is empty.
  const { definition } = parseSubagentDocument(subagentId, text);
  const description = fields.get('description');
  const {
    inheritTools,
    tools = [],
    model,
    fallbackModels,
    thinkingLevel,
    maxTokens,
  } = definition ?? {};
  // Inheriting is shown as one more entry in front: inherited tools plus "Read" give
  // `[INHERIT_TOOLS, 'Read']`. Empty or zero settings are dropped.
  return {
    name: fields.get('name') ?? subagentId,
    ...(description && { description }),
    tools: [...(inheritTools ? [INHERIT_TOOLS] : []), ...tools],
    ...(model && { model: pinOf(model) }),
    ...(fallbackModels && { fallbackModels: fallbackModels.map(pinOf) }),
    ...(thinkingLevel && { thinkingLevel }),
    ...(maxTokens && { maxTokens }),
    body,
  };
}

/** The document with the changes of its head. Its settings stay spelt as they are. */
function writeSubagent(text: string, changes: z.output<typeof changedSubagent>): string {
  const { fields, body } = parseFrontMatter(text);
  const { name, description, tools, model, fallbackModels, thinkingLevel, maxTokens } = changes;
  // Undefined marks what is not to change. Lists become one line, such as "Read, Bash", and an
  // empty list becomes an empty text. For `maxTokens`, 4096 gives "4096" and 0 gives "".
  const settings = {
    name,
    description,
    tools: tools?.join(', '),
    model,
    'fallback-models': fallbackModels?.join(', '),
    'thinking-level': thinkingLevel,
    'max-tokens': maxTokens === undefined ? undefined : String(maxTokens || ''),
  };
  // Makes "max-tokens", "max_tokens" and "maxtokens" equal for the comparison. Upper and lower
  // case still differ.
  const plain = (key: string) => key.replace(/[-_]/g, '');
  const head = Object.entries(settings).flatMap(([key, value]) => {
    // The key already in the document is used again, or the head would end up with two spellings
    // of one setting. With "max_tokens" there, a change to 8000 gives `{ max_tokens: '8000' }`;
    // with none there, the key gets its hyphens.
    const spelt = [...fields.keys()].find((known) => plain(known) === plain(key));
    return value === undefined ? [] : [[spelt ?? key, value]];
  });
  // Without a new body the present one is handed back in, so a change of settings keeps the
  // instructions.
  return changeFrontMatter(text, Object.fromEntries(head), changes.body ?? body);
}

const facts = ({ body: _, ...subagent }: Item<Content>): UserSubagent => subagent;

/** The subagents that the user has described, and which of the built-in ones they do without. */
export function createSubagents(core: Core, agentsFolder: string): TaskHandlers<SubagentMethods> {
  // Holds choices without documents, since the built-in subagents are not files of the user.
  const builtins = createChoices(core, 'built-in subagent');
  const subagents = createItemFolder<Content>({
    name: 'subagent',
    documents: createDocuments({ folder: 'subagents', ending: '.md' }, agentsFolder),
    choices: createChoices(core, 'subagent'),
    read: (document) => readSubagent(document.id, document.text),
  });

  return {
    'agents.list': async () => ({ subagents: (await subagents.list({})).map(facts) }),
    'agents.active': accept(inProject, async ({ projectPath }) => {
      // The whole list is loaded first and then filtered by whether each item is active in the
      // project.
      const everywhere = await subagents.list({});
      const active = everywhere.filter((item) => isActiveInProject(item, projectPath));
      return { subagents: active.map(facts) };
    }),
    'agents.read': accept(z.object({ id }), async (params) => {
      const found = await subagents.find(params.id, {});
      return found ? { subagent: facts(found), body: found.body } : {};
    }),
    'agents.create': accept(z.object({ subagent: newSubagent }), async ({ subagent }) => {
      // The id comes from the name once, at creation. A later change of the name leaves it alone,
      // so references by id still hold. A name such as "!!!" gives no id and is refused.
      const subagentId = subagentSlug(subagent.name);
      if (!subagentId) throw invalidParams('subagent.name', 'has neither a letter nor a digit');
      const { enabled, scope: chosen } = subagent;
      const choice = { enabled, scope: chosen };
      // Starts from an empty document, so new subagents and updates go through the same writing.
      // `enabled` and `scope` are ignored there and stored as a choice.
      const text = writeSubagent('', subagent);
      return { subagent: facts(await subagents.create(subagentId, text, {}, choice)) };
    }),
    'agents.update': accept(z.object({ id, subagent: changedSubagent }), async (params) => {
      const { enabled, scope: chosen } = params.subagent;
      // Runs on the text that the folder hands over, so fields that the request does not name are
      // carried along from it.
      const write = ({ text }: { text: string }) => writeSubagent(text, params.subagent);
      const choice = { enabled, scope: chosen };
      return { subagent: facts(await subagents.change(params.id, {}, write, choice)) };
    }),
    'agents.remove': accept(z.object({ id }), async (params) => ({
      ok: await subagents.remove(params.id, {}),
    })),
    'agents.setEnabled': accept(enabling, async ({ id: subagentId, enabled }) => ({
      subagent: facts(await subagents.choose(subagentId, {}, { enabled })),
    })),
    'agents.setScope': accept(scoping, async ({ id: subagentId, scope: chosen }) => ({
      subagent: facts(await subagents.choose(subagentId, {}, { scope: chosen })),
    })),
    'agents.setBuiltinEnabled': accept(enabling, ({ id: name, enabled }) => {
      // Enabled is the normal state and needs no entry, so switching on forgets the choice and
      // only those switched off are stored. The `id` of the request is the name of the built-in
      // subagent.
      if (enabled) builtins.forget(name, {});
      else builtins.change(name, {}, { enabled });
      return { ok: true };
    }),
    'agents.disabledBuiltins': () => ({ disabled: builtins.switchedOff() }),
  };
}
