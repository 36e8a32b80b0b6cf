import { isGlobalPermissionMode } from '#shared/chat';
import { parseFrontMatter } from '#shared/documents';
import { isSessionThinkingLevel } from '#shared/models';
import type { ModelPin, SubagentDefinition } from '#shared/sidecar';
import { splitModelPin } from './pins.ts';
import { MAX_SUBAGENT_MAX_TOKENS, splitInheritTools } from './tools.ts';

const listOf = (value = '') =>
  value
    .replace(/^\[(.*)\]$/, '$1')
    .split(',')
    .map((item) => item.trim().replace(/^(["'])(.*)\1$/, '$2'))
    .filter(Boolean);

export interface ParsedSubagent {
  /** Absent for a document that no task could be given to. */
  definition?: SubagentDefinition;
  /** Faults in the document, and parts that were passed over. */
  problems: string[];
}

/**
 * Reads the document of a subagent: a head with `description`, `tools`, `model`, `fallback-models`,
 * `thinking-level`, `permission-mode` and `max-tokens`, then its instructions. Hyphens and capitals
 * in the names do not matter.
 */
export function parseSubagentDocument(name: string, document: string): ParsedSubagent {
  const { fields, body } = parseFrontMatter(document);
  const plain = new Map([...fields].map(([key, value]) => [key.replace(/[-_]/g, ''), value]));
  const problems: string[] = [];
  const description = plain.get('description');
  if (!description) problems.push('a description is missing');
  if (!body) problems.push('the instructions are missing');
  if (!description || !body) return { problems };

  const check = <Value>(value: string | undefined, read: (text: string) => Value | undefined) => {
    const result = value === undefined ? undefined : read(value);
    if (value !== undefined && result === undefined) problems.push(`"${value}" is not understood`);
    return result;
  };
  // Other programs write it for the model of the conversation, which is what none means.
  if (plain.get('model') === 'inherit') plain.delete('model');
  const model = check(plain.get('model'), splitModelPin);
  const fallbackModels = listOf(plain.get('fallbackmodels'))
    .map((pin) => check(pin, splitModelPin))
    .filter((pin): pin is ModelPin => pin !== undefined);
  const thinkingLevel = check(plain.get('thinkinglevel'), (level) =>
    isSessionThinkingLevel(level) ? level : undefined,
  );
  const permissionMode = check(plain.get('permissionmode'), (mode) =>
    mode === 'inherit' || isGlobalPermissionMode(mode) ? mode : undefined,
  );
  const maxTokens = check(plain.get('maxtokens'), (text) => {
    const count = Number(text);
    return Number.isInteger(count) && count >= 0 && count <= MAX_SUBAGENT_MAX_TOKENS
      ? count
      : undefined;
  });
  return {
    problems,
    definition: {
      name,
      description,
      prompt: body,
      ...splitInheritTools(listOf(plain.get('tools'))),
      ...(model && { model }),
      ...(fallbackModels.length > 0 && { fallbackModels }),
      ...(thinkingLevel && { thinkingLevel }),
      ...(permissionMode && { permissionMode }),
      ...(maxTokens && { maxTokens }),
    },
  };
}
