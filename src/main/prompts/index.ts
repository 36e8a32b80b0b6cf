export {
  type CompleteOneShot,
  createOneShot,
  type OneShotAnswer,
  type OneShotOptions,
  type OneShotRequest,
} from './complete.ts';
export { createErrands, type Errands } from './errands.ts';
export { createInstructions, type Instructions } from './instructions.ts';
export {
  findSubagentProviderSource,
  loadSubagentDefinitions,
  resolveSubagentProviders,
  type SubagentCatalog,
  type SubagentDocument,
  subagentProviderLookupError,
} from './subagents.ts';
export {
  type ComposerTemplates,
  expandSlashInvocation,
  loadComposerTemplates,
  type PromptTemplate,
} from './templates.ts';
export {
  type PluginLlmContext,
  type PluginLlmMessage,
  pluginLlmContextFromTranscript,
  serializePluginLlmContext,
} from './transcript-context.ts';
