import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeEach } from 'vitest';
import type { JsonRecord } from '#shared/values';

export interface AskedRequest {
  /** Such as "POST /api/user/login"; without the query. */
  what: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: JsonRecord;
}

interface FullAnswer {
  status?: number;
  cookies?: string[];
  /** Members beside `success` and `data`. */
  more?: JsonRecord;
  data?: unknown;
}

type Answer = (request: AskedRequest) => FullAnswer | Promise<FullAnswer>;

/**
 * An account service that answers as a test wants. Its address becomes that of the product's own
 * service, so load what talks to it with `await import` after this one has been called.
 */
export async function createAccountService() {
  let answers: Record<string, Answer> = {};
  const asked: AskedRequest[] = [];
  let clockAhead = 0;
  const server = createServer(async (request, response) => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://service');
    const what = `${request.method} ${pathname}`;
    const body = JSON.parse((await text(request)) || '{}');
    const exchange = { what, query, headers: request.headers, body };
    asked.push(exchange);
    const answer: Answer = answers[what] ?? (() => refusal(404));
    const { status = 200, cookies = [], more, data } = await answer(exchange);
    const date = new Date(Date.now() + clockAhead * 1000).toUTCString();
    response.writeHead(status, { 'set-cookie': cookies, date });
    response.end(JSON.stringify({ success: true, data, ...more }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  process.env.TESSARY_SERVICE_URL = origin;

  afterAll(() => void server.close().closeAllConnections());
  beforeEach(() => {
    answers = {};
    asked.length = 0;
    clockAhead = 0;
  });

  return {
    origin,
    asked,
    /** The service's clock is so many seconds ahead of this computer's. */
    setClockAhead(seconds: number) {
      clockAhead = seconds;
    },
    /** How often each of these was asked for, by "METHOD /path". */
    count: (what: string) => asked.filter((request) => request.what === what).length,
    answer(more: Record<string, Answer | FullAnswer>) {
      for (const [what, answer] of Object.entries(more)) {
        answers[what] = typeof answer === 'function' ? answer : () => answer;
      }
    },
  };
}

export const refusal = (status: number, code?: string, message = 'no'): FullAnswer => ({
  status,
  more: { success: false, message, ...(code && { code }) },
});

export const profile = { id: 7, username: 'ada', email: 'ada@example.org', group: 'pro', quota: 5 };

/** A session with the service that lasts as long as any test. */
export const session = {
  accessToken: 'token',
  expiresAt: Date.now() / 1000 + 365 * 24 * 3600,
  sid: 'sid',
  cookie: 'new_api_refresh=r',
  user: profile,
};

/** A key as the service describes it. */
export const apiKey = {
  id: 3,
  user_id: profile.id,
  name: 'desk',
  group: 'pro',
  status: 1,
  expired_time: -1,
  unlimited_quota: true,
  remain_quota: 0,
  model_limits_enabled: false,
  model_limits: '',
  allow_ips: null,
  cross_group_retry: true,
  auto_groups: ['pro'],
};

/** The answer that begins a session with an access token, or renews it. */
export const grant = (token: string, lifetime = 3600, user = profile): FullAnswer => ({
  cookies: [`new_api_refresh=refresh-${token}; Path=/; HttpOnly`],
  data: {
    access_token: token,
    token_type: 'Bearer',
    access_expires_at: Date.now() / 1000 + lifetime,
    session: { sid: 'the-sid' },
    user,
  },
});
