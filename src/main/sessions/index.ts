/** The desktop's sessions as pages and plugins use them. */
export { withAllMessages } from './long-transcripts.ts';
export { newestFirst } from './order.ts';
export { pluginCompleteContext, pluginSessionContextFromSession } from './plugin-context.ts';
export {
  asPluginThinkingLevel,
  listReadyPluginModels,
  parsePluginModelKey,
} from './plugin-models.ts';
export { registerSessionIpc } from './requests.ts';
