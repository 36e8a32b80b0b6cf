// biome-ignore-all lint/suspicious/noTemplateCurlyInString: catalogues have placeholders.
import { describe, expect, it } from 'vitest';
import { textsIn } from '#shared/translations';
import {
  buildSkillPreview,
  builtinMcpServers,
  builtinSkills,
  catalogEntryError,
  DEFAULT_MARKET_SOURCE,
  entryText,
  instantiateCatalogEntry,
  MAX_SKILL_DOCUMENT_BYTES,
  type McpCatalogEntry,
  missingInputs,
  sanitizeMarketSources,
  targetLine,
  validateMcpCatalogFile,
  validateSkillCatalogFile,
} from './index.ts';

/**
 * The base of most cases below, which change a member or two of it. `${mode}` is no placeholder
 * outside headers, where only capitals, digits and underscores count, so it needs no declaration
 * and stays as it is.
 */
const files: McpCatalogEntry = {
  id: 'files',
  name: 'Files',
  transport: 'stdio',
  command: 'npx',
  args: ['-y', 'server-files', '${ROOT}'],
  env: { TOKEN: '${TOKEN}', MODE: 'plain ${mode}' },
  requiredEnv: [
    { name: 'ROOT', defaultValue: '.' },
    { name: 'TOKEN', optional: true },
  ],
};
/**
 * `{token}` without a dollar sign is an input only because requiredEnv names it; `${REGION}` would
 * be one in any case.
 */
const notes: McpCatalogEntry = {
  id: 'notes',
  name: 'Notes',
  transport: 'http',
  url: 'https://notes.example.com/mcp',
  headers: { Authorization: 'Bearer {token}', 'X-Region': '${REGION}' },
  requiredEnv: [{ name: 'token' }, { name: 'REGION', defaultValue: 'eu', optional: true }],
};

describe('an entry of a catalogue', () => {
  it.each<[string, object, string | null]>([
    ['is fine', {}, null],
    ['may not be named like a path', { id: '../x' }, 'bad id: ../x'],
    ['needs a name', { name: ' ' }, 'files: name is required'],
    ['has texts only', { description: null }, 'files: description must be a string'],
    ['has texts as arguments', { args: ['-y', 1] }, 'files: args must be an array of strings'],
    ['leads nowhere else', { command: '../run' }, 'files: command must not contain ..'],
    [
      'declares what it wants',
      { args: ['${HOME}'] },
      'files: placeholder HOME is not declared in requiredEnv',
    ],
    [
      'wants variables by their usual names',
      { requiredEnv: [{ name: 'root' }] },
      'files: requiredEnv names must be variable names',
    ],
    ['knows no bindings', { headerBindings: {} }, 'files: headerBindings requires http transport'],
  ])('%s', (_, changes, expected) => {
    // The changes are laid over a good entry, so the first problem reported is the one that the
    // case brings in.
    expect(catalogEntryError({ ...files, ...changes })).toBe(expected);
  });

  it.each([
    ['http://notes.example.com/', 'notes: catalog endpoints must be https'],
    ['https://10.0.0.1/', 'notes: catalog endpoints must use a public https address'],
    [
      'https://me:pw@notes.example.com/',
      'notes: catalog endpoints must use a public https address',
    ],
    ['notes', 'notes: url does not parse'],
  ])('is not reached at %s', (url, expected) => {
    expect(catalogEntryError({ ...notes, url })).toBe(expected);
  });

  // Bindings are looked up by header and then by the token as it is written, braces included. Each
  // one gives either an input or a fixed value, not both.
  it('binds a token to one thing', () => {
    const bound = (binding: object) =>
      catalogEntryError({ ...notes, headerBindings: { Authorization: { '{token}': binding } } });
    expect(bound({ input: 'token' })).toBe(null);
    expect(bound({ input: 'token', value: 'x' })).toBe('notes: invalid header token binding');
    expect(bound({ input: 'other' })).toBe(
      'notes: placeholder other is not declared in requiredEnv',
    );
  });

  // An id is taken only once its entry has passed. The second entry fails by its name, so the
  // third still gets "files" and loses just its homepage; the fourth comes too late.
  it('costs the others nothing when it is bad, nor takes their id', () => {
    const { catalog, warnings } = validateMcpCatalogFile({
      servers: [
        null,
        { ...files, name: 7 },
        { ...files, homepage: 'javascript:x' },
        { ...files, name: 'Again' },
        notes,
      ],
    });
    expect(catalog.servers).toEqual([files, notes]);
    expect(warnings).toEqual([
      'entry 0 is not an object',
      'files: name is required',
      'duplicate id: files',
    ]);
    expect(validateMcpCatalogFile(7).warnings).toEqual(['catalog has no servers array']);
  });
});

describe('a server that is installed', () => {
  it('has the values of the user, or the defaults, and nothing that stayed empty', () => {
    // The emptied TOKEN is optional, so its variable is left out instead of being reported. ROOT
    // was left alone and takes its default, a dot.
    expect(instantiateCatalogEntry(files, { TOKEN: '' })).toEqual({
      id: 'files',
      label: 'Files',
      enabled: true,
      transport: 'stdio',
      command: 'npx',
      args: ['-y', 'server-files', '.'],
      env: { MODE: 'plain ${mode}' },
    });
    // Templates are filled in one pass, so a value that looks like a placeholder reaches the
    // header as plain text.
    expect(instantiateCatalogEntry(notes, { token: '${REGION}', REGION: '' })).toMatchObject({
      headers: { Authorization: 'Bearer ${REGION}' },
    });
  });

  it('is not saved without a value that it needs', () => {
    // An emptied input counts as the user's choice and does not fall back to its default. As ROOT
    // is required, it is missing here although "." is declared.
    expect(missingInputs(files, { ROOT: '' })).toEqual(['ROOT']);
    expect(() => instantiateCatalogEntry(notes)).toThrow('Notes: missing value for token');
  });

  it('does not send a secret to another place than its address shows', () => {
    // The template itself passes the entry's checks; only the filled address shows where it leads.
    // This is why instantiateCatalogEntry checks the address again after filling.
    const url = 'https://${PLACE}/';
    const anywhere = { ...notes, url, headers: {}, requiredEnv: [{ name: 'PLACE' }] };
    expect(() => instantiateCatalogEntry(anywhere, { PLACE: '169.254.169.254' })).toThrow(
      'Notes: the values do not make a usable address',
    );
  });

  it('shows its command without tricks', () => {
    // U+202E turns the direction of the text after it, so a command could read differently from
    // what runs. It is outside the signs that go unquoted, and is then written out as an escape.
    const target = { transport: 'stdio', command: 'sh', args: ['-c', 'rm x', 'a\u202eb'] } as const;
    expect(targetLine(target)).toBe("sh -c 'rm x' 'a\\u202eb'");
    // Line breaks inside a value are escaped before the lines are joined. Otherwise a value could
    // push the rest out of sight or pass for a line of its own.
    const tricky = { ...files, env: { NODE_OPTIONS: '--require ./x\n\n\n' } };
    expect(entryText(tricky)).toBe(
      'npx -y server-files ${ROOT}\nNODE_OPTIONS=--require ./x\\u000a\\u000a\\u000a',
    );
  });
});

it('has picks that pass the checks of every catalogue', () => {
  // The picks must come back unchanged, not just without warnings: a homepage that is not allowed
  // would be dropped silently, and only the comparison of the servers would show it.
  const servers = builtinMcpServers(textsIn('de'));
  expect(validateMcpCatalogFile({ servers })).toMatchObject({ catalog: { servers }, warnings: [] });
  // For skills this also means that each id is already in its tidy form, since reading a catalogue
  // rewrites ids.
  const skills = builtinSkills(textsIn('de'));
  expect(validateSkillCatalogFile({ skills })).toMatchObject({ catalog: { skills }, warnings: [] });
});

it('keeps the official registry among the sources, and as it is', () => {
  const custom = (number: number) => ({
    id: `own-${number}`,
    name: '',
    url: `https://${number}.example.com/`,
    kind: 'catalog',
  });
  const many = Array.from({ length: 20 }, (_, number) => custom(number));
  expect(sanitizeMarketSources(null)).toEqual([DEFAULT_MARKET_SOURCE]);
  // The limit holds for the whole result: twenty sources give sixteen. When the list names the
  // official one itself, as in the next line, fifteen are expected.
  expect(sanitizeMarketSources(many)).toHaveLength(16);
  expect(sanitizeMarketSources([DEFAULT_MARKET_SOURCE, ...many])).toHaveLength(15);
  // The official id does not let a stored list redirect the registry: the changed address gives
  // way to the default. The local source goes too, as plain http needs the option used below.
  const changed = { ...DEFAULT_MARKET_SOURCE, url: 'https://elsewhere.example.com/' };
  const local = { ...custom(1), url: 'http://192.168.1.5/list.json' };
  expect(sanitizeMarketSources([changed, local])).toEqual([DEFAULT_MARKET_SOURCE]);
  expect(sanitizeMarketSources([local], { allowInsecureHttp: true })).toMatchObject([
    { id: 'official' },
    { id: 'own-1', name: 'own-1', url: local.url },
  ]);
});

describe('a skill', () => {
  it('keeps of a stranger’s entry what it can be shown by', () => {
    const url = 'https://example.com/SKILL.md';
    // Ids are tidied before they are compared, so "My_Skill" becomes "my-skill" and the last entry
    // is its duplicate. An id with nothing usable in it is named by its position, counted from 0,
    // which gives "skill-1".
    const { catalog, warnings } = validateSkillCatalogFile({
      skills: [
        { id: 'My_Skill', url, name: 5, categories: ['docs', {}], extra: 1 },
        { id: '地图', url, name: 'Maps' },
        { id: 'plain', url: 'http://example.com/' },
        { id: 'my-skill', url },
      ],
    });
    // A name that is no text gives way to the id, and categories that are no texts are dropped, as
    // are unknown members.
    expect(catalog.skills).toEqual([
      { id: 'my-skill', url, name: 'my-skill', categories: ['docs'] },
      { id: 'skill-1', url, name: 'Maps' },
    ]);
    expect(warnings).toEqual(['plain: catalog documents must be https', 'duplicate id: my-skill']);
  });

  it('takes the documents beside it along, and is measured with them', () => {
    const body = 'Read a.md.';
    // The attached document has a fence of three backticks, so the one around it needs four; with
    // three, the inner fence would end it early.
    const resources = [{ path: 'a.md', body: 'So:\n```\nrun\n```\n' }];
    expect(buildSkillPreview({ body, resources }, { name: 'A' }).body).toBe(
      'Read a.md.\n\n---\n\n# Attached resource: a.md\n\n````\nSo:\n```\nrun\n```\n````\n',
    );
    // What is added around the body: the front matter with the name, a blank line and the final
    // line break, 18 bytes here. A body of the limit less 18 just fits, and one more byte is too
    // large.
    const head = '---\nname: A\n---\n\n\n'.length;
    const sized = (length: number) =>
      buildSkillPreview({ body: 'x'.repeat(length) }, { name: 'A' }).tooLarge;
    expect(sized(MAX_SKILL_DOCUMENT_BYTES - head)).toBe(false);
    expect(sized(MAX_SKILL_DOCUMENT_BYTES - head + 1)).toBe(true);
  });
});
