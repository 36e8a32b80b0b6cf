export { createOneShot } from './complete.ts';
export { createErrands, type Errands } from './errands.ts';
export { createInstructions, type Instructions } from './instructions.ts';
export {
  findSubagentProviderSource,
  loadSubagentDefinitions,
  resolveSubagentProviders,
  type SubagentDocument,
  subagentProviderLookupError,
} from './subagents.ts';
export { expandSlashInvocation, loadComposerTemplates } from './templates.ts';
export { pluginLlmContextFromTranscript, serializePluginLlmContext } from './transcript-context.ts';
