/*
 * Turns the record of a server, as a registry sends it, into an entry of the market. A package
 * that can be run here is preferred, and a remote address is the second choice; either form brings
 * the inputs that the user has to give. Data from the registry is read as unknown, field by field,
 * and the finished entry has to pass one last check. The functions keep no state between calls.
 */
import {
  type CatalogCategory,
  catalogEntryError,
  type HeaderTokenBinding,
  type McpCatalogEntry,
  type RequiredEnvSpec,
} from '#shared/catalogues';
import { isAllowedHttpUrl, isPublicHttpsUrl } from '#shared/network';
import { filledText, type JsonRecord, record, recordsOf, trimmed } from '#shared/values';

/** The first category counts whose words stand in the texts of a server. */
const CATEGORY_KEYWORDS: [CatalogCategory, RegExp][] = [
  ['data', /database|sql|postgres|mongo|redis|dataset|warehouse|analytics|supabase|snowflake/],
  [
    'productivity',
    /todo|task|calendar|mail|remind|schedule|slack|notion|jira|linear|asana|habit|time/,
  ],
  ['web', /search|scrape|crawl|browser|fetch|playwright|puppeteer|seo|web|surf/],
  [
    'devtools',
    /git(?:hub|lab| )|docker|kubernetes|k8s|deploy|terminal|shell|code|repo|issue|build|lint|test|ci |ide|api|sentry| observability/,
  ],
  ['docs', /doc|wiki|knowledge|context|reference|manual|library|framework|changelog|arxiv|paper/],
];

/**
 * Parts of words count, and the order of the list decides: "Postgres search" is "data", though
 * "search" alone is "web". Without a match it is "devtools".
 */
function guessCategory(...texts: (string | undefined)[]): CatalogCategory {
  const all = texts.map((text) => text ?? '').join(' ');
  return CATEGORY_KEYWORDS.find(([, words]) => words.test(all.toLowerCase()))?.[0] ?? 'devtools';
}

/** "com.acme/My Server!" is "com-acme-my-server". */
export function registryIdFromName(name: string): string {
  const id = name
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 60);
  // A name without a single usable character, such as one in Chinese script, leaves nothing.
  if (id === '') return 'mcp-server';
  // An id starts with a letter: "7zip" becomes "mcp-7zip". At most 60 characters and the prefix of
  // 4 stay within 64.
  return /^[a-z]/.test(id) ? id : `mcp-${id}`.slice(0, 64);
}

function argumentValues(list: unknown): string[] {
  return recordsOf(list).flatMap(({ type, name, value }) => {
    // A name counts unless the argument is positional, where it is only a label. Named "--port"
    // with "80" gives both words; positional "path" with "/tmp" gives "/tmp" alone.
    const isNamed = type === 'named' || (filledText(name) && type !== 'positional');
    return [isNamed ? filledText(name) : undefined, filledText(value)].filter(
      (word) => word !== undefined,
    );
  });
}

/**
 * An input is optional unless the record says exactly true. A default that is not a string is left
 * out.
 */
function inputOf(name: string, variable: JsonRecord): RequiredEnvSpec {
  const description = filledText(variable.description);
  const { default: usual } = variable;
  return {
    name,
    ...(description && { description }),
    ...(variable.isRequired !== true && { optional: true }),
    ...(typeof usual === 'string' && { defaultValue: usual }),
  };
}

/** The values that a package takes from its environment. */
const envSpecs = (found: JsonRecord): RequiredEnvSpec[] =>
  recordsOf(found.environmentVariables).flatMap((variable) => {
    const name = filledText(variable.name);
    // A fixed value wins over the default, since it is spread later: default "a" and value "b"
    // give "b". A variable without a name is skipped.
    const { value } = variable;
    const input = name && inputOf(name, variable);
    return input ? { ...input, ...(typeof value === 'string' && { defaultValue: value }) } : [];
  });

/** The package by its name, and by its version where it has one. */
function packageSpecifier({ identifier, version }: JsonRecord, separator: string): string {
  const wanted = trimmed(version);
  return `${trimmed(identifier)}${wanted ? separator + wanted : ''}`;
}

/** How the packages of a kind are run, and named with their version. */
const RUNNERS = {
  npm: { command: 'npx', separator: '@' },
  pypi: { command: 'uvx', separator: '==', prerequisites: ['Requires uv/uvx on PATH'] },
};

/**
 * The order of RUNNERS decides, not that of the packages: npm is taken even where pypi is listed
 * first. Undefined sends the caller on to the remotes.
 */
function runForm({ packages }: JsonRecord): object | undefined {
  for (const [kind, { command, separator, ...needs }] of Object.entries(RUNNERS)) {
    const found = recordsOf(packages).find(
      ({ registryType, identifier }) =>
        filledText(registryType)?.toLowerCase() === kind && trimmed(identifier),
    );
    if (!found) continue;
    const name = packageSpecifier(found, separator);
    const before = argumentValues(found.runtimeArguments);
    const after = argumentValues(found.packageArguments);
    const isNamed = [...before, ...after].includes(name);
    const variables = envSpecs(found);
    // The order matters: npx and uvx take their own options before the package, and pass on what
    // follows it. The environment gets references, "KEY" as "${KEY}", and "requiredEnv" lists the
    // inputs behind them.
    return {
      transport: 'stdio',
      command: trimmed(found.runtimeHint) ?? command,
      args: [...before, ...(isNamed ? [] : [name]), ...after],
      ...needs,
      ...(variables.length > 0 && {
        env: Object.fromEntries(variables.map(({ name }) => [name, `\${${name}}`])),
        requiredEnv: variables,
      }),
    };
  }
  return undefined;
}

/**
 * Finds "{id}" and "${id}", with "id" as the group. matchAll throws without the "g" flag.
 */
const REMOTE_PLACEHOLDER = /\$?\{([A-Za-z_][A-Za-z0-9_]*)\}/g;
/**
 * Such a token counts even where the header does not declare it; "{id}" counts only when declared.
 */
const ENV_TOKEN = /^\$\{[A-Z_][A-Z0-9_]*\}$/;

interface HeaderToken {
  token: string;
  name: string;
  /**
   * Undefined where the header does not declare the name.
   */
  variable: JsonRecord | undefined;
}

/** The tokens in a header that stand for something else; others are plain text. */
function tokensOf({ value, variables }: JsonRecord): HeaderToken[] {
  const known = record(variables) ?? {};
  const tokens = new Map<string, HeaderToken>();
  for (const [token, name = ''] of String(value).matchAll(REMOTE_PLACEHOLDER)) {
    // Only own fields count, or a token like "{constructor}" would find what each object inherits.
    const variable = Object.hasOwn(known, name) ? record(known[name]) : undefined;
    if (variable || ENV_TOKEN.test(token)) tokens.set(token, { token, name, variable });
  }
  return [...tokens.values()];
}

/**
 * The headers of a remote server, with the inputs that they need. Two headers may mean different
 * things by the same name, so an input that several name is asked for once for each.
 */
function remoteHeaderTemplates(list: unknown): object {
  // Of two headers with the same name the later one stays. One whose value is no string is left
  // out.
  const byName = new Map<string, JsonRecord>();
  for (const header of recordsOf(list)) {
    const name = filledText(header.name);
    if (name && typeof header.value === 'string') byName.set(name, header);
  }
  const headers = [...byName].map(([header, fields]) => ({
    header,
    fields,
    tokens: tokensOf(fields),
  }));
  // A variable with a fixed value is filled in without asking; an undeclared one has to be asked
  // for.
  const isInput = ({ variable }: HeaderToken) => typeof variable?.value !== 'string';

  // Counts headers, not tokens: the set makes a name that stands twice in one header count once.
  const uses = new Map<string, number>();
  for (const { tokens } of headers) {
    const names = new Set(tokens.filter(isInput).map(({ name }) => name));
    for (const name of names) uses.set(name, (uses.get(name) ?? 0) + 1);
  }

  const inputs = new Map<string, RequiredEnvSpec>();
  const bindings = headers.map(({ header, tokens }, index) => {
    const given = new Map<string, string>();
    const inputFor = ({ name, variable }: HeaderToken): string => {
      // "{key}" and "${key}" in one header are two tokens of one name, and share one input.
      const known = given.get(name);
      if (known) return known;
      // A name that one header uses stays as it is. If the first and the second header both use
      // "key", the inputs are "key_1" and "key_2".
      let input = uses.get(name) === 1 ? name : `${name}_${index + 1}`;
      // Should some header really use the name "key_2", the made one becomes "key_2_". The plain
      // name is exempt, as it stands in "uses" itself and the loop would rename it.
      while (input !== name && (uses.has(input) || inputs.has(input))) input += '_';
      given.set(name, input);
      // An undeclared variable is marked as required, since inputOf would otherwise make it
      // optional.
      inputs.set(input, inputOf(input, variable ?? { isRequired: true }));
      return input;
    };
    const bound = tokens.map((token): [string, HeaderTokenBinding] => [
      token.token,
      isInput(token) ? { input: inputFor(token) } : { value: String(token.variable?.value) },
    ]);
    return [header, Object.fromEntries(bound)];
  });
  // The header values keep their tokens; the bindings say what takes the place of each. The inputs
  // are complete only after the bindings were made, so this has to come last.
  return {
    headers: Object.fromEntries(headers.map(({ header, fields }) => [header, fields.value])),
    headerBindings: Object.fromEntries(bindings),
    ...(inputs.size > 0 && {
      requiredEnv: [...inputs.values()].sort((left, right) => left.name.localeCompare(right.name)),
    }),
  };
}

/**
 * Takes the first remote that speaks "streamable-http" at a public https address; other transports
 * are passed over.
 */
function reachForm({ remotes }: JsonRecord): object | undefined {
  const found = recordsOf(remotes).find(
    ({ type, url }) =>
      filledText(type)?.toLowerCase() === 'streamable-http' && isPublicHttpsUrl(url),
  );
  return found && { transport: 'http', url: found.url, ...remoteHeaderTemplates(found.headers) };
}

/** A registry's record as an entry; null for a server that can't be run or reached from here. */
export function mapRegistryServer(value: unknown): McpCatalogEntry | null {
  const server = record(record(value)?.server);
  const fullName = filledText(server?.name);
  if (!server || !fullName) return null;
  const title = trimmed(server.title);
  const description = trimmed(server.description);
  const { repository } = server;
  // The repository may be an address itself or a record with one. The first allowed address wins.
  const homepage = [server.homepage, repository, record(repository)?.url].find(isAllowedHttpUrl);
  // "com.acme/files" gives the publisher "com.acme" and, without a title, the name "files". A name
  // without a slash has no publisher, so the entry gets no author.
  const [publisher, ...rest] = fullName.split('/');
  const entry = {
    id: registryIdFromName(fullName),
    name: title ?? (rest.at(-1) || fullName),
    // Anybody may call a server "Postgres". This part of its name, the registry has checked.
    ...(rest.length > 0 && { author: publisher }),
    ...(description && { description }),
    ...(homepage !== undefined && { homepage }),
    categories: [guessCategory(fullName, title, description)],
    ...(runForm(server) ?? reachForm(server)),
  };
  // A server with neither form has no transport in its entry, and this check is the one gate
  // before the cast.
  return catalogEntryError(entry) === null ? (entry as McpCatalogEntry) : null;
}
