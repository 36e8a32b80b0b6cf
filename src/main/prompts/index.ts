export { createInstructions, type Instructions } from './instructions.ts';
export { createOneShot } from './one-shot.ts';
export { createOneShotRequests } from './one-shot-requests.ts';
export { registerOneShotIpc } from './requests.ts';
export {
  findSubagentProviderSource,
  loadSubagentDefinitions,
  resolveSubagentProviders,
  type SubagentDocument,
  subagentProviderLookupError,
} from './subagents.ts';
export { expandSlashInvocation, loadComposerTemplates } from './templates.ts';
export { pluginLlmContextFromTranscript, serializePluginLlmContext } from './transcript-context.ts';
