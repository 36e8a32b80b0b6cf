import { CodedError } from '#shared/errors';
import { isCredentialHeader } from '#shared/network';
import { record, withoutEnd } from '#shared/values';

/** Programs learn the service's address from their environment, pages from what runs before them. */
const surroundings = globalThis as {
  TESSARY_SERVICE_URL?: string;
  process?: { env?: Record<string, string | undefined> };
};

/** Whoever names a service may leave "https://" out, as in a browser. */
function originOf(given: string): string {
  const origin = withoutEnd(given.includes('://') ? given : `https://${given}`, '/');
  if (URL.canParse(origin)) return origin;
  throw new Error(`TESSARY_SERVICE_URL is not an address: ${given}`);
}

/** The Tessary service: its website, its account pages and, below "/v1", its models. */
export const TESSARY_ORIGIN = originOf(
  surroundings.TESSARY_SERVICE_URL ||
    surroundings.process?.env?.TESSARY_SERVICE_URL ||
    'https://tessary.example',
);
/** The public catalogue of what models can do. */
export const MODEL_CATALOG_ORIGIN = 'https://models.dev';
export const TESSARY_BASE_URL = `${TESSARY_ORIGIN}/v1`;
export const TESSARY_VENDOR_KEY = 'tessary';
export const TESSARY_NAME = 'Tessary';
/** The beginning of every API key. */
export const TESSARY_KEY_PREFIX = 'sk-';
export const TESSARY_API_STYLES = ['chat_completions', 'responses', 'anthropic_messages'] as const;

/** The stored form of the service's provider, beside its name, key and models. */
export const TESSARY_PROVIDER = {
  vendorKey: TESSARY_VENDOR_KEY,
  type: 'openai_compatible',
  protocol: 'openai_compatible',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key_and_base_url',
  apiStyle: 'responses',
} as const;

const AUTH_KINDS: readonly unknown[] = ['api_key', 'api_key_and_base_url'];

/** Whether a provider is the service's own and nothing else has a say in its requests. */
export function isTessaryProvider(provider: unknown): boolean {
  const row = record(provider);
  if (typeof row?.baseUrl !== 'string') return false;
  return (
    row.vendorKey === TESSARY_VENDOR_KEY &&
    withoutEnd(row.baseUrl, '/') === TESSARY_BASE_URL &&
    AUTH_KINDS.includes(row.authKind) &&
    !row.extensionAgentKey &&
    !row.ownerPluginId &&
    (!row.apiStyle || TESSARY_API_STYLES.some((style) => style === row.apiStyle)) &&
    !Object.keys(record(row.headers) ?? {}).some(isCredentialHeader)
  );
}

/** Fails with "PLATFORM_PROVIDER_REQUIRED" for every other provider. */
export function assertTessaryProvider(provider: unknown): void {
  if (isTessaryProvider(provider)) return;
  throw new CodedError(
    'PLATFORM_PROVIDER_REQUIRED',
    `This edition works with the ${TESSARY_NAME} service only. Register and recharge at ` +
      `${TESSARY_ORIGIN}, create an API key there, and set the service up under Settings > Models. ` +
      'Other providers stay stored but cannot be used.',
  );
}
