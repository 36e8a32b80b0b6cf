/*
 * Turns a template's features and a plugin's values into the text of its manifest.json. Each
 * feature adds its contributions and, through permissionsOf, the permissions that go with them.
 * Command ids, the tool and the skill's path come from features.ts, which also feeds main.js, so
 * the two generated files agree on them.
 */
import type { PluginPermission } from '#shared/plugins';
import {
  commandsOf,
  ECHO_TOOL,
  greetingOf,
  OUT_SCOPE,
  PANEL_PATH,
  skillPath,
  TEMPLATES,
  type TemplateFeatures,
  type TemplateName,
  type TemplateValues,
} from './features.ts';

const permissionsOf = ({ panel, tool, skill, demo }: TemplateFeatures): PluginPermission[] => [
  ...(panel ? (['ui.panel'] as const) : []),
  ...(tool ? (['agent.tool.register'] as const) : []),
  ...(skill ? (['agent.prompt.inject'] as const) : []),
  ...(demo ? (['fs.write', 'fs.delete'] as const) : []),
];

/**
 * The shortcut refers to the open command by its id, so that command has to be among the
 * contributed ones.
 */
const settingsOf = (values: TemplateValues) => [
  { key: 'greeting', type: 'string', default: greetingOf(values), title: 'Greeting' },
  {
    key: 'openShortcut',
    type: 'shortcut',
    default: 'Mod+Shift+H',
    title: 'Open panel shortcut',
    command: commandsOf(values).open.id,
  },
];

/** The text of the new plugin's "manifest.json". */
export function manifestJson(template: TemplateName, values: TemplateValues): string {
  // The wider type lets all four features be read, though a single template's own type may lack
  // some of them.
  const features: TemplateFeatures = TEMPLATES[template];
  const { panel, tool, skill, demo } = features;
  const { id, name, version } = values;
  const { open, writeNote, cleanNote } = commandsOf(values);
  // These reach contributes only together with a panel, so a template with demo needs panel as
  // well, as full-demo has.
  const commands = [...(panel ? [open] : []), ...(demo ? [writeNote, cleanNote] : [])];
  const manifest = {
    schemaVersion: 1,
    id,
    name,
    version,
    description: `${name} — generated from the ${template} template.`,
    main: 'main.js',
    ...(panel && { ui: { panel: PANEL_PATH, title: name } }),
    contributes: {
      ...(panel && { commands }),
      ...(tool && { agentTools: [ECHO_TOOL] }),
      ...(skill && { skills: [skillPath(values)] }),
      ...(demo && { settings: settingsOf(values) }),
    },
    permissions: permissionsOf(features),
    ...(demo && { fs: DEMO_FILES }),
    engines: { wexaDesktop: '>=0.1.0' },
    activationEvents: [...commands.map((command) => `onCommand:${command.id}`), 'onStartup'],
  };
  // Features that are absent spread undefined, which adds no key.
  return `${JSON.stringify(manifest, null, 2)}\n`;
}

/** The files that the demo may write and delete without a question to the user. */
export const DEMO_FILES = {
  write: { root: 'workspace', scope: [OUT_SCOPE] },
  delete: { own: true },
};
