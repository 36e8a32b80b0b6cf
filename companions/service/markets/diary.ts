/*
 * Serves a diary over MCP behind OAuth, and plays the authorization server that lets a client in.
 * A call to the MCP route without a valid access token gets a 401 that points to the resource
 * metadata; this names the authorization server, where the client registers, shows the sign-in
 * page and trades the code for tokens. No issued token is stored: each is a signed ticket with its
 * own kind and expiry, made by issue and checked by open. What lasts is the diary file, which one
 * tool appends to and the other reads.
 */
import { createHash, createHmac, timingSafeEqual } from 'node:crypto';
import { appendFile, readFile } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import * as z from 'zod';
import { type Exchange, type Route, ServiceError, sendJson } from '../http.ts';
import { type ServedTool, serveTools } from './tool-server.ts';

const PLACE = 'https://diary.tessary.example';
const ABOUT = '/.well-known/oauth-protected-resource/mcp';
const ACCESS_SECONDS = 60;
const CODE_SECONDS = 120;
/**
 * Thirty days, or 2,592,000 seconds, counted anew from each use, because grant hands out a new
 * refresh token with every access token.
 */
const REFRESH_SECONDS = 30 * 24 * 3600;

export interface DiaryOptions {
  /** Holds the entries, one a line. */
  file: string;
  /** Seals tokens, so that they outlive the service. */
  secret: string;
}

/**
 * What a token carries under its signature. The sign-in route fills in challenge and back for a
 * code; access and refresh tickets have only kind and until.
 */
const ticket = z.object({
  kind: z.enum(['code', 'access', 'refresh']),
  until: z.number(),
  /** The challenge that proves, with a code, that the same program goes on. */
  challenge: z.string().optional(),
  back: z.string().optional(),
});
type Ticket = z.output<typeof ticket>;

/**
 * The link is the way back to the program, with the code already in it. URL.href percent-encodes
 * double quotes, but "&" still has to be escaped for the attribute.
 */
const signInPage = ({ href }: URL) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Diary</title>
<style>body { font: 15px/1.5 system-ui, sans-serif; max-width: 26rem; margin: 12vh auto }</style>
<h1>Open your diary?</h1>
<p>Your desktop wants to read it and to write in it.</p>
<p><a id="allow" href="${href.replaceAll('&', '&amp;')}">Sign in</a></p>
</html>
`;

/** An MCP server that lets nobody in who has not signed in, with tokens that last a minute. */
export function diaryRoutes({ file, secret }: DiaryOptions): Route[] {
  const markOf = (body: string) => createHmac('sha256', secret).update(body).digest();
  // A token is the JSON in base64url, a point, and the HMAC of that encoded text. Base64url has no
  // point, so open can split there. kind and until come after the spread, so that more can't
  // replace them.
  const issue = (kind: Ticket['kind'], seconds: number, more: Partial<Ticket> = {}): string => {
    const fields: Ticket = { ...more, kind, until: Date.now() + seconds * 1000 };
    const body = Buffer.from(JSON.stringify(fields)).toString('base64url');
    return `${body}.${markOf(body).toString('base64url')}`;
  };
  // Gives the fields of a token, or undefined if its mark, kind or time is wrong. The mark is
  // checked before the JSON is parsed, so parse sees only what issue has sealed. The lengths are
  // compared first because timingSafeEqual throws on buffers of different length.
  function open(kind: Ticket['kind'], sealed: string | null | undefined): Ticket | undefined {
    const [body = '', mark = ''] = sealed?.split('.') ?? [];
    const given = Buffer.from(mark, 'base64url');
    const own = markOf(body);
    if (given.length !== own.length || !timingSafeEqual(given, own)) return undefined;
    const fields = ticket.parse(JSON.parse(Buffer.from(body, 'base64url').toString()));
    // Without the check of kind, a refresh token would open the diary for thirty days instead of
    // one minute.
    return fields.kind === kind && fields.until > Date.now() ? fields : undefined;
  }

  const tools: ServedTool[] = [
    {
      name: 'write_entry',
      description: 'Writes an entry into the diary.',
      takes: { text: 'What happened' },
      async run(given) {
        // JSON escapes line breaks within the text, so an entry stays on one line. The mode counts
        // only when this call creates the file.
        await appendFile(file, `${JSON.stringify({ at: new Date(), ...given })}\n`, {
          mode: 0o600,
        });
        return 'It is written down.';
      },
    },
    {
      name: 'read_entries',
      description: 'Reads all entries of the diary.',
      takes: {},
      run: async () => (await readFile(file, 'utf8').catch(() => '')) || 'The diary is empty.',
    },
  ];

  /** The browser comes to the service's own address, which is no stand-in for it. */
  const here = ({ request }: Exchange) => `http://${request.headers.host}`;

  async function grant({ request, response }: Exchange): Promise<void> {
    const fields = new URLSearchParams(await text(request));
    const code = open('code', fields.get('code'));
    // PKCE with S256: the challenge sealed in the code has to equal the base64url SHA-256 of the
    // verifier sent now. An invalid code leaves challenge undefined, which equals no digest.
    const proof = createHash('sha256').update(fields.get('code_verifier') ?? '');
    const isProven =
      code?.challenge === proof.digest('base64url') && code.back === fields.get('redirect_uri');
    if (!isProven && !open('refresh', fields.get('refresh_token'))) {
      sendJson(response, 400, { error: 'invalid_grant' });
      return;
    }
    sendJson(response, 200, {
      token_type: 'Bearer',
      access_token: issue('access', ACCESS_SECONDS),
      expires_in: ACCESS_SECONDS,
      refresh_token: issue('refresh', REFRESH_SECONDS),
    });
  }

  return [
    {
      method: 'POST',
      path: /^\/hosts\/diary\.tessary\.example\/mcp$/,
      async handle(exchange) {
        const { request, response } = exchange;
        const token = request.headers.authorization?.replace(/^Bearer /, '');
        if (open('access', token)) return serveTools(exchange, tools);
        const challenge = `Bearer resource_metadata="${PLACE}${ABOUT}"`;
        response.writeHead(401, { 'www-authenticate': challenge }).end();
      },
    },
    {
      method: 'GET',
      path: new RegExp(`^/hosts/diary\\.tessary\\.example${ABOUT}$`),
      handle(exchange) {
        const about = {
          resource: `${PLACE}/mcp`,
          authorization_servers: [`${here(exchange)}/diary`],
        };
        sendJson(exchange.response, 200, about);
      },
    },
    {
      method: 'GET',
      path: /^\/\.well-known\/oauth-authorization-server\/diary$/,
      handle(exchange) {
        // The metadata of an issuer with a path stands at the well-known address followed by that
        // path, so "/diary" here and at the end of the route belong together.
        const issuer = `${here(exchange)}/diary`;
        sendJson(exchange.response, 200, {
          issuer,
          authorization_endpoint: `${issuer}/sign-in`,
          token_endpoint: `${issuer}/token`,
          registration_endpoint: `${issuer}/register`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
          token_endpoint_auth_methods_supported: ['none'],
        });
      },
    },
    {
      method: 'POST',
      path: /^\/diary\/register$/,
      // All clients get the same id and nothing is kept, as grant does not look at the id.
      handle: ({ response }) => sendJson(response, 201, { client_id: 'desktop' }),
    },
    {
      method: 'GET',
      path: /^\/diary\/sign-in$/,
      handle({ response, url: { searchParams } }) {
        const back = searchParams.get('redirect_uri') ?? '';
        // Only a program on this machine signs in here.
        if (!/^http:\/\/(?:127\.0\.0\.1|localhost)[:/]/.test(back) || !URL.canParse(back)) {
          throw new ServiceError(400, 'The address to go back to is not on this machine.');
        }
        const challenge = searchParams.get('code_challenge') ?? '';
        const next = new URL(back);
        next.searchParams.set('code', issue('code', CODE_SECONDS, { challenge, back }));
        next.searchParams.set('state', searchParams.get('state') ?? '');
        response
          .writeHead(200, {
            'content-type': 'text/html; charset=utf-8',
            'cache-control': 'no-store',
          })
          .end(signInPage(next));
      },
    },
    { method: 'POST', path: /^\/diary\/token$/, handle: grant },
  ];
}
