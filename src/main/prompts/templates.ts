/*
 * Loads prompt templates from Markdown files and expands a typed slash command into the text of
 * one. The user's folder and, with a project open, the project's folder are read by the same
 * routine, each with its own file reader, and then merged by name. A file that cannot be used
 * becomes a diagnostic and does not stop the others. Expansion is a separate, purely textual step
 * that takes the merged list and puts the typed arguments in place of the placeholders.
 */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type FileStart, readProjectFile, readRegularFile } from '#node/files';
import { parseFrontMatter } from '#shared/documents';
import { messageOf } from '#shared/errors';
import { record } from '#shared/values';

/** A prompt that "/" and its name call up. */
export interface PromptTemplate {
  name: string;
  description: string;
  content: string;
  source: 'project' | 'user';
  /** A hint at the text to type behind the name. */
  argumentHint?: string;
}

export interface ComposerTemplates {
  /** The first of a name counts, and the project's come first. */
  templates: PromptTemplate[];
  diagnostics: string[];
}

/**
 * Serves both to pick the files and to cut the ending off, so `Plan.MD` becomes the command
 * `Plan`.
 */
const ENDING = /\.md$/i;

const MAX_TEMPLATE_BYTES = 1024 * 1024;

async function readFolder(
  folder: string,
  source: PromptTemplate['source'],
  read: (path: string, maxBytes: number) => Promise<FileStart>,
): Promise<ComposerTemplates> {
  const templates: PromptTemplate[] = [];
  const diagnostics: string[] = [];
  const note = (code: string, message: string, path: string) =>
    diagnostics.push(`${source}:${code}: ${message} (${path})`);
  const files = await readdir(folder).catch((error) => {
    // A folder that does not exist is the ordinary case and stays silent; other errors are noted,
    // and the list is empty either way.
    if (record(error)?.code !== 'ENOENT') note('unreadable', messageOf(error), folder);
    return [];
  });
  // Sorting makes the result independent of the order in which the system lists files. It also
  // settles clashes: `a.MD` sorts before `a.md` and so wins the name `a`.
  for (const file of files.filter((name) => ENDING.test(name)).sort()) {
    const path = join(folder, file);
    const name = file.replace(ENDING, '');
    // expandSlashInvocation ends the name at the first blank, so such a template could never be
    // called up.
    if (/\s/.test(name)) {
      note('name', 'a name with blanks cannot be typed as a command', path);
      continue;
    }
    try {
      const { bytes, isWhole } = await read(path, MAX_TEMPLATE_BYTES);
      // A template that is too long is left out whole, since half a prompt could mean something
      // else.
      if (!isWhole) {
        note('size', `the template has over ${MAX_TEMPLATE_BYTES} bytes`, path);
        continue;
      }
      const { fields, body } = parseFrontMatter(bytes.toString());
      if (!body) {
        note('empty', 'the template has no text', path);
        continue;
      }
      const hint = fields.get('argument-hint');
      // Without a description field, the first line of the body stands in for it.
      templates.push({
        name,
        description: fields.get('description') ?? body.split('\n')[0]?.trim() ?? '',
        content: body,
        source,
        ...(hint && { argumentHint: hint }),
      });
    } catch (error) {
      note('unreadable', messageOf(error), path);
    }
  }
  return { templates, diagnostics };
}

/** The templates of a project, if there is one, and those of the user. */
export async function loadComposerTemplates(
  root: string | null,
  home = homedir(),
): Promise<ComposerTemplates> {
  const found = [
    await readFolder(join(home, '.wexa', 'agent', 'prompts'), 'user', readRegularFile),
  ];
  if (root) {
    const readHere = (path: string, maxBytes: number) => readProjectFile(root, path, maxBytes);
    // The project must come before the user, because the loop below keeps the first template of a
    // name.
    found.unshift(await readFolder(join(root, '.wexa', 'prompts'), 'project', readHere));
  }
  const byName = new Map<string, PromptTemplate>();
  for (const template of found.flatMap(({ templates }) => templates)) {
    if (!byName.has(template.name)) byName.set(template.name, template);
  }
  return {
    templates: [...byName.values()],
    diagnostics: found.flatMap(({ diagnostics }) => diagnostics),
  };
}

/** Words, and quoted texts that hold several. */
const ARGUMENT = /"([^"]*)"|'([^']*)'|(\S+)/g;
/**
 * A run of blanks with a line break in it shrinks to one space; other runs stay, so the two spaces
 * in `"a  b"` survive.
 */
const onOneLine = (blanks: string) => (blanks.includes('\n') ? ' ' : blanks);
/**
 * Matches `$2`, `$ARGUMENTS`, `$@`, `${@:2}` and `${@:2:3}`. The word boundary leaves a longer
 * word such as `$ARGUMENTS_OLD` alone.
 */
const PLACEHOLDER = /\$(?:(\d+)|ARGUMENTS\b|@|\{@:(\d+)(?::(\d+))?\})/g;

/** Expands a prompt that begins with a template's name; nothing when it names none. */
export function expandSlashInvocation(
  content: string,
  templates: readonly Pick<PromptTemplate, 'name' | 'content'>[],
): { expanded: string; command: string } | undefined {
  const command = content.trim();
  // The `s` flag lets the rest run over several lines. Without a match the name is undefined and
  // no template is found.
  const [, name, rest = ''] = /^\/(\S+)\s*(.*)$/s.exec(command) ?? [];
  const template = templates.find((known) => known.name === name);
  if (!template) return undefined;

  const given = [...rest.replace(/\s+/g, onOneLine).matchAll(ARGUMENT)].map(
    ([, double, single, word]) => double ?? single ?? word ?? '',
  );
  let isFilled = false;
  // A replacing function inserts its result literally, so a `$1` or `$&` typed by the user is
  // neither expanded nor scanned again.
  const filled = template.content.replace(PLACEHOLDER, (_, place, from, count) => {
    isFilled = true;
    // Places count from 1, and one without an argument becomes empty text, as does `$0`.
    if (place) return given[Number(place) - 1] ?? '';
    // For the arguments a, b and c, `${@:2:1}` starts at index 1 and takes one, giving `b`; `$@`
    // has neither number and gives `a b c`. A start of 0 is treated as 1.
    const start = Math.max(0, Number(from ?? 1) - 1);
    return given.slice(start, count ? start + Number(count) : undefined).join(' ');
  });
  // A template without placeholders gets the typed text below it, with its quotes and line breaks
  // as they were, so that nothing typed is lost.
  if (isFilled || !rest) return { expanded: filled, command };
  return { expanded: `${template.content}\n\n${rest}`, command };
}
