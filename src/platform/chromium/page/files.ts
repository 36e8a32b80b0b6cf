import { createHash } from 'node:crypto';
import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, relative, sep } from 'node:path';
import type { PageSite } from '../../contract/pages.ts';
import type { SchemeRequest, SchemeResponse } from '../../contract/schemes.ts';

/** The application's files are served below it. */
export const DOMAIN = 'desktop.invalid';

/** A pattern of the addresses of application files. */
export const FILE_ADDRESSES = `https://*.${DOMAIN}/*`;

/**
 * Players ask for the rest of a file only where they speak HTTP. So those of the application's own
 * schemes are sent here, with the address that they asked for.
 */
export const MEDIA_ADDRESS = `https://media.${DOMAIN}/?`;

/** Only pages of the site get an answer there. */
const siteHost = ({ name }: PageSite) =>
  `site-${createHash('sha256').update(name).digest('hex').slice(0, 24)}.${DOMAIN}`;

export const isFileAddress = (address: string): boolean =>
  URL.canParse(address) && new URL(address).host.endsWith(`.${DOMAIN}`);

/** The address of a window that has nothing to load yet. */
export const BLANK_PAGE = `https://window.${DOMAIN}/`;

/** An empty document for scripts that draw all of their page. */
export const EMPTY_PAGE = `https://panel.${DOMAIN}/`;

const EMPTY = {
  status: 200,
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: Buffer.from('<!doctype html>'),
};

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/**
 * The content policy of the application's own pages. Their data comes over the bridge. The web is
 * open to pictures here, and closed in `traffic.ts` until the user asks for one.
 */
function contentPolicy(schemes: readonly string[]): string {
  const own = schemes.map((scheme) => `${scheme}:`).join(' ');
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https: ${own}`,
    `media-src 'self' data: blob: https: ${own}`,
    `font-src 'self' data: ${own}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}

/**
 * The content policy of pages from elsewhere. It covers web sockets and workers as well; documents
 * that a script makes itself go by the policy of the script's own.
 */
function sitePolicy({ hosts, schemes }: PageSite): Record<string, string> {
  const machines = hosts.flatMap((host) => (host.startsWith('*.') ? [host, host.slice(2)] : host));
  const sources = [
    ...machines.flatMap((host) => [`https://${host}:*`, `http://${host}:*`]),
    ...schemes.map((scheme) => `${scheme}:`),
  ];
  return {
    'content-security-policy': [
      `default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob: ${sources.join(' ')}`,
      "object-src 'none'",
      "form-action 'self'",
      "frame-ancestors 'self'",
    ].join('; '),
  };
}

/** The devices that this page may use; others of its origin may use more. */
function sitePermissions({ mayListen }: PageSite): Record<string, string> {
  const none = 'camera display-capture geolocation usb serial hid bluetooth midi'.split(' ');
  const refused = [...none, ...(mayListen ? [] : ['microphone'])];
  return { 'permissions-policy': refused.map((name) => `${name}=()`).join(', ') };
}

/**
 * Serves folders of files, each at a secure origin of its own that exists only here: a page gets
 * what needs a secure context, and storage that no other folder's page can read.
 */
export class PageFiles {
  readonly #applicationPath: string;
  readonly #schemes: () => readonly string[];
  readonly #iconPath: string | undefined;
  readonly #folders = new Map<string, { path: string; isOurs: boolean }>();

  /**
   * `schemes` are the address schemes that pages may load pictures and the like from. `iconPath` is
   * the icon of pages without one, and so of their windows.
   */
  constructor(applicationPath: string, iconPath: string | undefined, schemes: () => string[]) {
    this.#applicationPath = applicationPath;
    this.#iconPath = iconPath;
    this.#schemes = schemes;
  }

  /** The address of a file. Its folder, with all in it, is served from then on. */
  address(path: string, query: Record<string, string> = {}): string {
    const folder = dirname(path);
    const inside = relative(this.#applicationPath, folder);
    // The same from wherever the application was started, so that the page finds its storage again.
    const isOurs = !inside.startsWith('..') && !isAbsolute(inside);
    const name = isOurs ? inside.split(sep).join('/') : folder;
    const label = basename(folder)
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-+|-+$/g, '')
      .slice(0, 30);
    const mark = createHash('sha256').update(name).digest('hex').slice(0, 12);
    const host = `${label ? `${label}-` : ''}${mark}.${DOMAIN}`;
    this.#folders.set(host, { path: folder, isOurs });
    const url = new URL(`https://${host}/${encodeURIComponent(basename(path))}`);
    for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
    return url.href;
  }

  /** The address of a file of a site. */
  siteAddress(site: PageSite, path: string, query: Record<string, string> = {}): string {
    const inside = relative(site.folder, path).split(sep);
    const url = new URL(`https://${siteHost(site)}/${inside.map(encodeURIComponent).join('/')}`);
    for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
    return url.href;
  }

  /** Whether the document at the address is one of the application's own. */
  isOwn(address: string): boolean {
    return URL.canParse(address) && this.#folders.get(new URL(address).host)?.isOurs === true;
  }

  /** `site` is that of the page that asks. */
  async answer(request: SchemeRequest, site?: PageSite): Promise<SchemeResponse> {
    const { url, headers } = request;
    const { host, pathname } = new URL(url);
    if (url === BLANK_PAGE || url === EMPTY_PAGE) return EMPTY;
    if (pathname === '/favicon.ico' && this.#iconPath) {
      return { status: 200, body: await readFile(this.#iconPath) };
    }
    const isOfSite = site && host === siteHost(site);
    const folder = isOfSite ? { path: site.folder, isOurs: false } : this.#folders.get(host);
    let path: string;
    try {
      path = decodeURIComponent(pathname);
    } catch {
      return { status: 400 };
    }
    // The address was resolved already: what still climbs was written to get out.
    if (!folder || path.split(/[\\/]/).includes('..') || path.includes('\0')) {
      return { status: 404 };
    }
    try {
      const file = join(folder.path, path);
      if (isOfSite) {
        const real = await realpath(file);
        // A service worker could answer with documents that no policy holds.
        if (!real.startsWith(site.folder + sep) || 'service-worker' in headers) {
          return { status: 404 };
        }
      }
      const body = await readFile(file);
      return {
        status: 200,
        headers: {
          'content-type': TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
          ...(isOfSite && { ...sitePolicy(site), ...sitePermissions(site) }),
          ...(folder.isOurs ? { 'content-security-policy': contentPolicy(this.#schemes()) } : {}),
          'cache-control': 'no-cache',
          'x-content-type-options': 'nosniff',
        },
        body,
      };
    } catch {
      return { status: 404 };
    }
  }
}
