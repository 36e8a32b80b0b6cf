/** Providers that other coding tools on this machine are set up with, read from their files. */
export { type CcSwitchRow, parseCcSwitchConfigJson, parseCcSwitchProviders } from './cc-switch.ts';
export {
  draftMatchesExisting,
  type ImportDraft,
  type KnownProvider,
  parseJsonDocument,
  providerCreateInputFromDraft,
  publicModelConfigCandidate,
} from './drafts.ts';
export {
  parseClaudeCodeModelConfig,
  parseCodexModelConfig,
  parseOpenCodeModelConfig,
  parseWexaModelConfig,
} from './formats.ts';
