import { withoutEnd } from '#shared/values';

interface ProviderEndpoint {
  apiStyle: string;
  baseUrl: string;
}

/** Vendors whose chat completions cannot search the web, though another of their endpoints can. */
const SEARCH_ROUTES: {
  origin: string;
  paths: string[];
  apiStyle: string;
  path: string;
}[] = [
  {
    origin: 'https://api.deepseek.com',
    paths: ['', '/v1'],
    apiStyle: 'anthropic_messages',
    path: '/anthropic',
  },
  { origin: 'https://api.x.ai', paths: ['/v1'], apiStyle: 'responses', path: '/v1' },
  { origin: 'https://api.openai.com', paths: ['/v1'], apiStyle: 'responses', path: '/v1' },
];

const withoutSlashes = (path: string) => withoutEnd(path, '/');

/** The endpoint to use when a provider shall search the web by itself. */
export function nativeWebSearchTransport({
  apiStyle,
  baseUrl,
  enabled,
}: ProviderEndpoint & { enabled: boolean }): ProviderEndpoint {
  const given = { apiStyle, baseUrl };
  const isChat = apiStyle === 'chat_completions' || apiStyle === 'openai-completions';
  if (!enabled || !isChat || !URL.canParse(baseUrl)) return given;
  const url = new URL(baseUrl);
  // Such an address is not the vendor's plain one, whatever it leads to.
  if (url.username || url.password || /[?#]/.test(url.href)) return given;
  const path = withoutSlashes(url.pathname);
  const route = SEARCH_ROUTES.find(
    ({ origin, paths }) => origin === url.origin && paths.includes(path),
  );
  return route ? { apiStyle: route.apiStyle, baseUrl: `${route.origin}${route.path}` } : given;
}

const NATIVE_WEB_SEARCH_WIRE_APIS: ReadonlySet<string> = new Set([
  'anthropic-messages',
  'openai-responses',
  'azure-openai-responses',
  'openai-codex-responses',
]);
const NATIVE_WEB_SEARCH_API_STYLES: ReadonlySet<string> = new Set([
  'responses',
  'anthropic_messages',
  'openai_codex_responses',
]);

/** Whether a model's own web search is on, once its wire protocol is settled. */
export function resolveNativeWebSearch({
  wireApi,
  modelWebSearch,
}: {
  wireApi: string | undefined;
  modelWebSearch: unknown;
}): 'on' | 'off' {
  const api = wireApi?.trim().toLowerCase() ?? '';
  return NATIVE_WEB_SEARCH_WIRE_APIS.has(api) && modelWebSearch === true ? 'on' : 'off';
}

/** Whether the settings can offer web search for a provider's models. */
export function supportsHostedWebSearch(apiStyle: string, baseUrl: string): boolean {
  const style = nativeWebSearchTransport({ apiStyle, baseUrl, enabled: true })
    .apiStyle.trim()
    .toLowerCase();
  return (
    NATIVE_WEB_SEARCH_API_STYLES.has(style) ||
    NATIVE_WEB_SEARCH_WIRE_APIS.has(style.replaceAll('_', '-'))
  );
}
