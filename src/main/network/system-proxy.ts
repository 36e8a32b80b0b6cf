/*
 * Reads the proxy settings of the operating system by running one of its own programs and parsing
 * what that prints. The platform picks both the program and the parser: `scutil` on macOS,
 * `reg.exe` on Windows, `gsettings` anywhere else. The parsers bring their output into one shape,
 * so a caller need not know the platform. An error on the way, be it a missing program or the time
 * limit, ends as `undefined`, which is not the same as an answer without proxies.
 */
import { execFile } from 'node:child_process';
import process from 'node:process';
import { promisify } from 'node:util';
import { windowsProgram } from '#shared/shells';

type Environment = Record<string, string | undefined>;

export interface SystemProxyOptions {
  platform?: NodeJS.Platform;
  /** Answers what a program of the system prints. */
  run?(command: string, args: string[]): Promise<string>;
}

/** The proxies of the system's own settings. */
export interface SystemProxy {
  /** In the form of the usual variables. */
  variables: Environment;
  /**
   * The address of the script that names a proxy for each request; it counts before the variables.
   */
  script?: string | undefined;
}

const NONE: SystemProxy = { variables: {} };

const TIMEOUT_MS = 3000;
const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

const outputOf = async (command: string, args: string[]) =>
  (await promisify(execFile)(command, args, { timeout: TIMEOUT_MS, windowsHide: true })).stdout;

/** "HTTPEnable : 1", "HTTPProxy : host" and so on; the exceptions are counted from 0. */
function readMacSettings(output: string): SystemProxy {
  // Nested lines land in the same flat map: "0 : *.local" inside the list of exceptions becomes
  // the key "0".
  const settings = new Map(
    [...output.matchAll(/^\s*(\w+) : (.+)$/gm)].map(([, name = '', value = '']) => [name, value]),
  );
  // The scheme tells how to speak to the proxy itself, not which requests it serves; hence "http"
  // for HTTPS too.
  const proxy = (kind: string, scheme: string) =>
    settings.get(`${kind}Enable`) === '1'
      ? `${scheme}://${settings.get(`${kind}Proxy`)}:${settings.get(`${kind}Port`)}`
      : undefined;
  const exceptions = [...settings].flatMap(([name, value]) => (/^\d+$/.test(name) ? value : []));
  const isAutomatic = settings.get('ProxyAutoConfigEnable') === '1';
  return {
    variables: {
      HTTP_PROXY: proxy('HTTP', 'http'),
      HTTPS_PROXY: proxy('HTTPS', 'http'),
      ALL_PROXY: proxy('SOCKS', 'socks5h'),
      NO_PROXY: exceptions.join(',') || undefined,
    },
    script: isAutomatic ? settings.get('ProxyAutoConfigURLString') : undefined,
  };
}

/** One proxy for everything, or "http=host:port;https=host:port;socks=host:port". */
function readWindowsSettings(output: string): SystemProxy {
  // With the `m` flag the anchors work per line, and the lazy group leaves trailing blanks and the
  // carriage return out of the value.
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm').exec(output)?.[1];
  const script = value('AutoConfigURL');
  // The registry prints "0x1", which `Number` reads as 1; a missing value becomes NaN and counts
  // as off. The script doesn't depend on this switch.
  if (Number(value('ProxyEnable')) !== 1) return { variables: {}, script };
  const server = value('ProxyServer') ?? '';
  // "http=a:1;https=b:2" gives each scheme its own entry. A plain "a:1" has no "=", so `only`
  // holds it for HTTP and HTTPS, and SOCKS gets none.
  const parts = new Map(server.split(';').map((part) => part.split('=') as [string, string]));
  const only = server.includes('=') ? undefined : server || undefined;
  const socks = parts.get('socks');
  const variables = {
    HTTP_PROXY: only ?? parts.get('http'),
    HTTPS_PROXY: only ?? parts.get('https'),
    ALL_PROXY: socks && `socks5h://${socks}`,
    NO_PROXY: value('ProxyOverride')?.replaceAll(';', ','),
  };
  return { variables, script };
}

/**
 * Lines such as "org.gnome.system.proxy.http host 'proxy.example'". Most Linux desktops keep their
 * proxy there, whatever made them.
 */
function readLinuxSettings(output: string): SystemProxy {
  // Keys keep the part in front: "org.gnome.system.proxy.http host" becomes ".http.host", while
  // "org.gnome.system.proxy mode" becomes just "mode".
  const values = new Map(
    [...output.matchAll(/^org\.gnome\.system\.proxy(\.?\w*) ([\w-]+) (.*)$/gm)].map(
      ([, part = '', name = '', value = '']) => [`${part}${part && '.'}${name}`, value],
    ),
  );
  const textOf = (name: string) => /^'(.*)'$/.exec(values.get(name) ?? '')?.[1] ?? '';
  if (textOf('mode') === 'auto') {
    return { variables: {}, script: textOf('autoconfig-url') || undefined };
  }
  if (textOf('mode') !== 'manual') return NONE;
  const proxy = (part: string, scheme: string) => {
    // Port 0 and a missing port are both falsy, so such an entry counts as no proxy.
    const [host, port] = [textOf(`.${part}.host`), Number(values.get(`.${part}.port`))];
    return host && port ? `${scheme}://${host}:${port}` : undefined;
  };
  const ignored = values.get('ignore-hosts') ?? '';
  const variables = {
    HTTP_PROXY: proxy('http', 'http'),
    HTTPS_PROXY: proxy('https', 'http'),
    ALL_PROXY: proxy('socks', 'socks5h'),
    NO_PROXY: [...ignored.matchAll(/'([^']+)'/g)].map(([, host]) => host).join(',') || undefined,
  };
  return { variables };
}

/** Answers nothing where the system can't be asked. */
export async function readSystemProxy({
  platform = process.platform,
  run = outputOf,
}: SystemProxyOptions = {}): Promise<SystemProxy | undefined> {
  try {
    if (platform === 'darwin') return readMacSettings(await run('scutil', ['--proxy']));
    if (platform === 'win32') {
      return readWindowsSettings(
        await run(windowsProgram('reg.exe', process.env), ['query', REGISTRY_KEY]),
      );
    }
    const schema = 'org.gnome.system.proxy';
    return readLinuxSettings(await run('gsettings', ['list-recursively', schema]));
  } catch {
    return undefined;
  }
}
