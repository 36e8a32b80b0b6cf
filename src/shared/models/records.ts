import type { SessionThinkingLevel, ThinkingLevel } from '#shared/chat';

/** How a provider's endpoint is spoken to. */
export const API_STYLES = [
  'chat_completions',
  'responses',
  'anthropic_messages',
  'google_generative_ai',
  'openai_codex_responses',
  'wexa_messages',
  'opencode_go',
] as const;
export type ApiStyle = (typeof API_STYLES)[number];

/** `authKind` of a provider that a vendor sign-in created; its credentials come from there. */
export const OAUTH_AUTH_KIND = 'oauth';

/** A provider as host-core keeps it. Its secret is never part of the row. */
export interface ProviderRow {
  id: string;
  name: string;
  enabled: boolean;
  vendorKey: string;
  baseUrl: string;
  authKind: string;
  apiStyle: ApiStyle;
  headers?: Record<string, string>;
  /** In the user's order. */
  models: ModelBinding[];
  defaultModelId?: string;
  hasSecret: boolean;
  hasOauth: boolean;
  oauthAccountLabel?: string;
  /** Of its first model; only on rows that a page gets. */
  supportsReasoning?: boolean;
  supportsVision?: boolean;
  supportedThinkingLevels?: ThinkingLevel[];
  /** Changes with every stored change of the row. */
  updatedAt: string;
  /** The plugin that declared the row; such a row is not edited by hand. */
  ownerPluginId?: string;
  extensionAgentKey?: string;
}

/** A model that the user configured for a provider. A member that is absent is not set. */
export interface ModelBinding {
  id: string;
  alias?: string;
  contextWindow?: number;
  contextWindowSource?: 'catalog' | 'user';
  maxTokens?: number;
  maxTokensSource?: 'catalog' | 'user';
  thinkingLevels?: ThinkingLevel[];
  /** The user chose the levels; else those that are known of the model count before them. */
  thinkingLevelsSource?: 'user';
  defaultThinkingLevel?: SessionThinkingLevel | null;
  /** null: as the catalogue says. */
  supportsImages?: boolean | null;
  supportsDocuments?: boolean | null;
  availableForSubagents?: boolean;
  nativeWebSearch?: boolean;
}

/** The facts about a model, once catalogue and binding are joined. */
export interface ModelConfig {
  id: string;
  name: string;
  contextWindow: number;
  maxTokens: number;
  /** The user wants no longer replies than `maxTokens`. */
  maxTokensSource?: 'user';
  reasoning: boolean;
  thinkingLevels?: ThinkingLevel[];
  /** Kinds of input that the model takes: "text", "image", "pdf". */
  input: string[];
  output?: string[];
  /** The model is not in the catalogue: its limits are guesses, and all other facts count more. */
  generic?: true;
}
