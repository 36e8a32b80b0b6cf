import type { TextKey } from '#shared/texts';

/** What the built-in subagents are called, and what they are for, in the user's language. */
export const SUBAGENT_PRESET_TEXT_KEYS: Readonly<
  Record<string, { name: TextKey; description: TextKey } | undefined>
> = {
  explorer: {
    name: 'extensions.subagents.presetExplorerName',
    description: 'extensions.subagents.presetExplorerDesc',
  },
  'code-reviewer': {
    name: 'extensions.subagents.presetReviewerName',
    description: 'extensions.subagents.presetReviewerDesc',
  },
  'test-runner': {
    name: 'extensions.subagents.presetTestRunnerName',
    description: 'extensions.subagents.presetTestRunnerDesc',
  },
  fixer: {
    name: 'extensions.subagents.presetFixerName',
    description: 'extensions.subagents.presetFixerDesc',
  },
  'ui-designer': {
    name: 'extensions.subagents.presetUiDesignerName',
    description: 'extensions.subagents.presetUiDesignerDesc',
  },
};

/** A built-in one has its name in the user's language; another is called as it is. */
export function subagentDisplayName(id: string, t: (key: TextKey) => string): string {
  const texts = SUBAGENT_PRESET_TEXT_KEYS[id];
  return texts ? t(texts.name) : id;
}
