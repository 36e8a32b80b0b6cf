import { APP_NAME, APP_VERSION } from '#shared/app';
import type { LaunchProvider } from '#shared/sidecar';

type Addressee = Pick<LaunchProvider, 'apiKey' | 'baseUrl' | 'headers'>;

/**
 * The clients add headers that their user has set for another service, one a line. Named again with
 * nothing, they stay at home.
 */
function withoutForeign(lines = ''): Record<string, null> {
  const names = lines.split('\n').map((line) => line.split(':', 1)[0]?.trim().toLowerCase());
  return Object.fromEntries(names.flatMap((name) => (name ? [[name, null]] : [])));
}

/**
 * How the client of an endpoint is set up, whichever process sends the request. `foreignHeaders` is
 * the client's own variable of the environment for more headers.
 */
export function clientOptions(
  { apiKey, baseUrl, headers }: Addressee,
  foreignHeaders: string | undefined,
) {
  const key = apiKey || 'none';
  return {
    apiKey: key,
    baseURL: baseUrl,
    defaultHeaders: {
      ...withoutForeign(foreignHeaders),
      'user-agent': `${APP_NAME}/${APP_VERSION}`,
      authorization: `Bearer ${key}`,
      ...headers,
    },
    maxRetries: 0,
    logLevel: 'off',
    // The conversation and the key are for this address and no other. With "error" in place of
    // "manual", Node.js before 24 can no longer stop an answer that it has read for a while.
    fetchOptions: { redirect: 'manual' },
  } as const;
}

/** Sets up the client of "messages", which puts the version into the path by itself. */
export function messagesClientOptions(addressee: Addressee, foreignHeaders: string | undefined) {
  const { defaultHeaders, baseURL, ...options } = clientOptions(addressee, foreignHeaders);
  return {
    ...options,
    baseURL: baseURL.replace(/(?<!\/)\/+(?:v1\/*)?$/, ''),
    defaultHeaders: {
      // The version that everybody speaks who offers this format.
      'anthropic-version': '2023-06-01',
      ...defaultHeaders,
    },
    openTelemetry: false,
  } as const;
}
