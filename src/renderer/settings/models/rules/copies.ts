import {
  type ApiStyle,
  type ModelBinding,
  type ProviderRow,
  TESSARY_API_STYLES,
} from '#shared/models';

/** A service of its own that begins as another one is. */
export interface CopyDraft {
  name: string;
  apiStyle: ServiceApiStyle;
  models: ModelBinding[];
}

/** The formats that the service answers in. */
export type ServiceApiStyle = (typeof TESSARY_API_STYLES)[number];

export function serviceApiStyle(style: ApiStyle | undefined): ServiceApiStyle {
  return TESSARY_API_STYLES.find((known) => known === style) ?? 'chat_completions';
}

/** A copy of a service leaves out key and headers: it is meant for others. */
export function copyDraftFromProvider(provider: ProviderRow, name: string): CopyDraft {
  return {
    name,
    apiStyle: serviceApiStyle(provider.apiStyle),
    models: structuredClone(provider.models),
  };
}
