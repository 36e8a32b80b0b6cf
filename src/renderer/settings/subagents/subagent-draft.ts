/*
 * Holds what the subagent editor works on and carries it between its forms. A draft starts empty,
 * from a stored subagent, or as a copy of a built-in one; renames and templates then yield partial
 * drafts to merge into it. Validation names the first problem, and a last step turns the draft
 * into the input that is saved. Inheriting tools is a flag in the draft but a marker among the
 * tools in the stored form, so reading and writing have to mirror each other.
 */
import { SUBAGENT_THINKING_LEVELS } from '#shared/chat';
import { MAX_SUBAGENT_DOCUMENT_BYTES, subagentSlug } from '#shared/documents';
import type { SubagentInput, UserSubagent } from '#shared/host';
import type { ModelPin, SubagentDefinition } from '#shared/sidecar';
import {
  BUILTIN_SUBAGENT_PRESETS,
  INHERIT_TOOLS,
  MAX_SUBAGENT_MAX_TOKENS,
  SUBAGENT_DEFAULT_TOOLS,
  type SubagentPreset,
  type SubagentToolName,
  splitInheritTools,
  splitModelPin,
} from '#shared/subagents';
import type { TextKey } from '#shared/texts';
import type { SubagentModelDraft } from '../models/subagent-models.tsx';

/**
 * Has a value for every field, so that inputs need not deal with undefined: an empty string or 0
 * stands for what is not set.
 */
export interface SubagentDraft extends SubagentModelDraft {
  /** Empty for a new one. */
  id: string;
  name: string;
  description: string;
  /**
   * Never holds the marker for inherited tools when it comes from a record or a definition; that
   * is split off into the flag below.
   */
  tools: readonly SubagentToolName[];
  /** It also gets the tools that its parent can use. */
  inheritTools: boolean;
  /** 0 leaves it to the model. */
  maxTokens: number;
  /** Its instructions. */
  body: string;
  enabled: boolean;
}

/**
 * An empty id marks the draft as new, which the rename below relies on.
 */
export const emptySubagentDraft: SubagentDraft = {
  id: '',
  name: '',
  description: '',
  tools: SUBAGENT_DEFAULT_TOOLS,
  inheritTools: false,
  model: '',
  fallbackModels: [],
  thinkingLevel: '',
  maxTokens: 0,
  body: '',
  enabled: true,
};

/**
 * A stored level that is not among the known ones becomes '', the same as none, so the draft holds
 * only levels that can be chosen.
 */
const levelOf = (stored = '') => SUBAGENT_THINKING_LEVELS.find((level) => level === stored) ?? '';

/**
 * Fills each missing setting with its empty value and copies the fallback models, so the draft
 * does not share that array with the record.
 */
export const subagentDraftFromRecord = (subagent: UserSubagent, body: string): SubagentDraft => ({
  id: subagent.id,
  name: subagent.name,
  description: subagent.description ?? '',
  ...splitInheritTools(subagent.tools ?? []),
  model: subagent.model ?? '',
  fallbackModels: [...(subagent.fallbackModels ?? [])],
  thinkingLevel: levelOf(subagent.thinkingLevel),
  maxTokens: subagent.maxTokens ?? 0,
  body,
  enabled: subagent.enabled,
});

/**
 * A definition carries the preset's id as its name. The lookup gives the name to show, 'Explorer'
 * for 'explorer', and undefined for one that is not built in.
 */
export const findSubagentPreset = (id: string) =>
  BUILTIN_SUBAGENT_PRESETS.find((preset) => preset.id === id);
/**
 * The written form of a model, provider first: provider 'a' and model 'b/c' give 'a/b/c'.
 */
const pinOf = ({ providerId, modelId }: ModelPin) => `${providerId}/${modelId}`;

/** An own subagent that begins as a copy of a built-in one. */
export const subagentDraftFromDefinition = (definition: SubagentDefinition): SubagentDraft => ({
  ...emptySubagentDraft,
  name: findSubagentPreset(definition.name)?.name ?? definition.name,
  description: definition.description,
  ...splitInheritTools([
    ...(definition.inheritTools ? [INHERIT_TOOLS] : []),
    ...(definition.tools ?? []),
  ]),
  model: definition.model ? pinOf(definition.model) : '',
  fallbackModels: (definition.fallbackModels ?? []).map(pinOf),
  thinkingLevel: levelOf(definition.thinkingLevel),
  maxTokens: definition.maxTokens ?? 0,
  body: definition.prompt,
});

/** What a template sets of a draft; without one, what an empty beginning has. */
export const presetFields = (preset: SubagentPreset | undefined): Partial<SubagentDraft> => ({
  name: preset?.name ?? '',
  description: preset?.description ?? '',
  tools: preset?.tools ?? SUBAGENT_DEFAULT_TOOLS,
  body: preset?.body ?? '',
  inheritTools: false,
});

/** A beginning for the instructions, to write over. */
export const subagentTemplate = (name: string): string => `\
You are ${name.trim() || 'this delegate'}, working on one task for another agent.

## What to do
Describe the job in the imperative: what to look at, in what order, when to stop.

## What to report back
Say exactly what the answer should look like — the parent agent only sees your
final message, not your steps.

## Limits
Anything you must not do.
`;

/**
 * New instructions begin with the template, which follows the name until somebody writes in it. Those
 * that were emptied stay empty.
 */
export function renamedSubagent(draft: SubagentDraft, name: string): Partial<SubagentDraft> {
  // Only before the first letter of the name. Later an empty body means that somebody cleared it,
  // and it is left alone.
  const isFresh = draft.id === '' && draft.name === '' && draft.body === '';
  // Compares with the template of the old name. From 'R' to 'Re', the body still equals the
  // template for 'R' and is replaced; a single changed character makes it the user's own.
  const isTemplate = draft.id === '' && draft.body === subagentTemplate(draft.name);
  // Without either case the body is left out altogether, so merging this does not touch it.
  return { name, ...((isFresh || isTemplate) && { body: subagentTemplate(name) }) };
}

/** What is to be mended before the subagent can be saved. */
export function validateSubagentDraft(draft: SubagentDraft): TextKey | undefined {
  const { name, description, tools, inheritTools, model, fallbackModels, maxTokens, body } = draft;
  if (!name.trim()) return 'extensions.subagents.errorName';
  // A name can have characters and still give no slug, as '!' does.
  if (!subagentSlug(name)) return 'extensions.subagents.errorSlug';
  if (!description.trim()) return 'extensions.subagents.errorDescription';
  // An empty list of tools is fine as long as the parent's are inherited.
  if (!inheritTools && tools.length === 0) return 'extensions.subagents.errorTools';
  // Blank pins pass, as they mean no model. 'sol' fails for want of a provider, and
  // 'tessary/sol/large' passes.
  if ([model, ...fallbackModels].some((pin) => pin.trim() && !splitModelPin(pin))) {
    return 'extensions.subagents.errorModel';
  }
  // The integer test also turns away NaN, which would slip through both comparisons after it. 0
  // passes and means no limit of its own.
  if (!Number.isInteger(maxTokens) || maxTokens < 0 || maxTokens > MAX_SUBAGENT_MAX_TOKENS) {
    return 'extensions.subagents.errorMaxTokens';
  }
  if (!body.trim()) return 'extensions.subagents.errorBody';
  // Counts bytes and not characters, since the limit is in bytes: 'é' has a length of 1 but takes
  // 2.
  const bytes = new TextEncoder().encode(body).length;
  return bytes > MAX_SUBAGENT_DOCUMENT_BYTES ? 'extensions.subagents.errorTooBig' : undefined;
}

/**
 * The way back from a draft. The marker for inherited tools goes in front of the others, where a
 * flag of true with Read gives 'inherit', 'Read', and reading splits it off again. Name,
 * description and pins are trimmed, the body is not, and the id is left out.
 */
export const subagentInputOf = (draft: SubagentDraft): SubagentInput => ({
  name: draft.name.trim(),
  description: draft.description.trim(),
  body: draft.body,
  tools: [...(draft.inheritTools ? [INHERIT_TOOLS] : []), ...draft.tools],
  model: draft.model.trim(),
  fallbackModels: draft.fallbackModels.map((pin) => pin.trim()),
  thinkingLevel: draft.thinkingLevel,
  maxTokens: draft.maxTokens,
  enabled: draft.enabled,
});
