import {
  type ApiStyle,
  type ModelBinding,
  type ProviderRow,
  TESSARY_API_STYLES,
  TESSARY_NAME,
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

/** The name of a new service. Lists of models tell services apart by their names alone. */
export function newServiceName(providers: readonly ProviderRow[]): string {
  const isTaken = (name: string) => providers.some((provider) => provider.name === name);
  let name: string = TESSARY_NAME;
  for (let number = 2; isTaken(name); number += 1) name = `${TESSARY_NAME} ${number}`;
  return name;
}

/** A copy of a service leaves out key and headers: it is meant for others. */
export function copyDraftFromProvider(provider: ProviderRow, name: string): CopyDraft {
  return {
    name,
    apiStyle: serviceApiStyle(provider.apiStyle),
    models: structuredClone(provider.models),
  };
}
