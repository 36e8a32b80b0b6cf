/*
 * Gathers the commands behind a slash from the application, templates, plugins, agent extensions
 * and skills, and turns a sent template command into its text. Small converters bring the entries
 * of each source into one shape. The order in which the lists are joined decides which of two
 * equal names survives. Listing and expanding read templates through one shared cache, which holds
 * those of the root read last.
 */
import type { Contributions, PluginCommand } from '#main/contributions';
import type { Logger } from '#main/log';
import { expandSlashInvocation, loadComposerTemplates } from '#main/prompts';
import {
  BUILTIN_COMMAND_IDS,
  BUILTIN_COMMANDS,
  type ComposerCommand,
  trustedExtensionCommandId,
} from '#shared/composer';
import type { ExtensionCommand, LaunchSkill } from '#shared/sidecar';
import { textsIn } from '#shared/translations';

type Templates = Awaited<ReturnType<typeof loadComposerTemplates>>['templates'];

export interface ComposerCommandOptions {
  logger: Pick<Logger, 'app'>;
  /** The skills that hold in a project; without one, those that hold everywhere. */
  listSkills(projectPath?: string): Promise<LaunchSkill[]>;
  contributions: Pick<Contributions, 'list'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
  /** Knows the commands that agent extensions have published. */
  agentExtensions: { allCommands(): ExtensionCommand[] };
  loadTemplates?: typeof loadComposerTemplates;
}

const { text } = textsIn('en');

/**
 * Made once when the module loads, with English titles.
 */
const OWN_COMMANDS = BUILTIN_COMMAND_IDS.map((id): ComposerCommand => {
  const { word, titleKey } = BUILTIN_COMMANDS[id];
  return { name: word, kind: 'builtin', title: text(titleKey), description: 'Session', id };
});

/**
 * Spreading an empty or missing text adds nothing, so such fields are absent rather than blank.
 */
const commandOfTemplate = ({
  name,
  description,
  argumentHint,
  source,
}: Templates[number]): ComposerCommand => ({
  name,
  kind: 'template',
  title: name,
  ...(description && { description }),
  ...(argumentHint && { argumentHint }),
  source,
});

/**
 * The name is the id, not the title, so two commands with equal titles and different ids both stay
 * in the list.
 */
const commandOfPlugin = ({ id, title, category }: PluginCommand): ComposerCommand => ({
  name: id,
  kind: 'plugin',
  title,
  ...(category && { description: category }),
  id,
});

/**
 * An empty description also gives way to the extension's label, hence || and not ??.
 */
const commandOfExtension = ({
  name,
  description,
  extensionLabel,
}: ExtensionCommand): ComposerCommand => ({
  name,
  kind: 'extension',
  title: `/${name}`,
  description: description || extensionLabel,
  id: trustedExtensionCommandId(name),
});

const commandOfSkill = ({ id, name, description }: LaunchSkill): ComposerCommand => ({
  name: id,
  kind: 'skill',
  title: name,
  ...(description && { description }),
  skillId: id,
});

/** The composer asks with every letter behind a slash. */
const TEMPLATES_FRESH_MS = 5000;

/**
 * The commands behind a slash in the composer, and the text that they become when they are sent.
 */
export interface ComposerCommandService {
  /** In a project, or for no project. The first command of a name hides the others. */
  buildComposerCommands(root: string | null): Promise<ComposerCommand[]>;
  /** The text that a template makes of "/name and more"; nothing when none has that name. */
  expandTemplate(
    root: string | null,
    content: string,
  ): Promise<{ expanded: string; command: string } | undefined>;
}

export function createComposerCommandService({
  logger,
  listSkills,
  contributions,
  pluginActiveInProject,
  agentExtensions,
  loadTemplates = loadComposerTemplates,
}: ComposerCommandOptions): ComposerCommandService {
  // Holds a single root: going back and forth between two projects within five seconds reads the
  // templates each time.
  let latest: { root: string | null; readAt: number; templates: Templates } | undefined;

  async function loadComposerTemplatesCached(root: string | null): Promise<Templates> {
    // Taken before the load, so the time that loading takes counts too: templates that took 2
    // seconds to read are reused for 3 more.
    const readAt = Date.now();
    // Before the first load the left side is undefined, which doesn't equal the null of "no
    // project".
    if (latest?.root === root && readAt - latest.readAt < TEMPLATES_FRESH_MS) {
      return latest.templates;
    }
    const { templates, diagnostics } = await loadTemplates(root);
    for (const data of diagnostics) {
      logger.app('diagnostics', 'warn', 'composer template diagnostic', { data });
    }
    // Set only after a load that succeeded, so a failed one is tried again at the next call.
    latest = { root, readAt, templates };
    return templates;
  }

  return {
    async buildComposerCommands(root: string | null): Promise<ComposerCommand[]> {
      const project = root ?? undefined;
      // A source that fails counts as empty here, so the other commands still appear.
      const [templates, skills] = await Promise.all([
        loadComposerTemplatesCached(root).catch(() => []),
        listSkills(project).catch(() => []),
      ]);
      const commands = [
        ...OWN_COMMANDS,
        ...templates.map(commandOfTemplate),
        ...contributions
          .list('commands')
          .filter(({ pluginId }) => pluginActiveInProject(pluginId, project))
          .map(commandOfPlugin),
        ...agentExtensions.allCommands().map(commandOfExtension),
        ...skills.map(commandOfSkill),
      ];
      const names = commands.map(({ name }) => name);
      // Keeps an entry only where its name first occurs. For the names a, b, a, the last has index
      // 2 but is found at 0, so it goes. A built-in command thus hides a template, and a template
      // hides a skill.
      return commands.filter(({ name }, index) => names.indexOf(name) === index);
    },

    // Unlike the list above, this passes on a failure to load the templates.
    expandTemplate: async (root: string | null, content: string) =>
      expandSlashInvocation(content, await loadComposerTemplatesCached(root)),
  };
}
