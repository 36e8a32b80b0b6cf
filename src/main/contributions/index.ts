export { type Contributions, createContributions } from './contributions.ts';
export type {
  PluginCommand,
  PluginShortcut,
  PluginTheme,
  PluginTool,
  PluginToolContext,
  SkillDocument,
} from './entries.ts';
export { SPEECH_HTTP_PARSE, type SpeechAdapterReply, type SpeechHttpCall } from './speech.ts';
