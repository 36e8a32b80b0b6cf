export { parseSubagentDocument } from './document.ts';
export { normalizeProviderAlias, splitModelPin } from './pins.ts';
export {
  BUILTIN_SUBAGENT_PRESETS,
  builtinPresetDefinitions,
  type SubagentPreset,
} from './presets.ts';
export * from './tools.ts';
