import { apiLines } from './api-reference.ts';
import { contributionLines } from './contributions.ts';
import {
  commandsOf,
  ECHO_TOOL,
  notePath,
  PANEL_PATH,
  skillPath,
  type TemplateFeatures,
  type TemplateName,
  type TemplateValues,
} from './features.ts';
import { DEMO_FILES } from './manifest.ts';

/** The document of the new plugin's skill. */
export const skillDoc = ({ name }: TemplateValues): string => `---
name: ${name}
description: Describe when the agent should follow this skill.
---

# ${name}

Replace this text with short, specific instructions. While the plugin is enabled, the agent always knows the description above, and reads the whole document when a task fits it. There it competes with the user's own \`AGENTS.md\`: every line has to earn its place.

## When to use

- Name the tasks or files for which the agent should follow this skill.

## How to use

- Say what to do, step by step, in the words you would use with a colleague.
`;

const bullets = (lines: readonly string[]) => lines.map((line) => `- ${line}`).join('\n');

function contributions(
  { panel, tool, skill, demo }: TemplateFeatures,
  values: TemplateValues,
): string[] {
  const { open, writeNote, cleanNote } = commandsOf(values);
  return [
    ...(panel ? [`The command \`${open.id}\` opens a panel from \`${PANEL_PATH}\`.`] : []),
    ...(tool ? [`The agent tool \`${ECHO_TOOL.name}\` gives a text back to the agent.`] : []),
    ...(skill ? [`The skill \`${skillPath(values)}\` tells the agent how to do something.`] : []),
    ...(demo
      ? [
          'The setting `greeting` is what the panel says when it opens.',
          `The commands \`${writeNote.id}\` and \`${cleanNote.id}\` write \`${notePath(values)}\` and move it to the trash.`,
        ]
      : []),
  ];
}

/** How one sees that the plugin works. */
const firstTries = ({ panel, tool, skill }: TemplateFeatures, { name }: TemplateValues): string =>
  [
    ...(panel ? [`search for "${name}" in the command palette`] : []),
    ...(tool ? [`ask the agent to say hello with \`${ECHO_TOOL.name}\``] : []),
    ...(skill ? ['give the agent a task of the kind that the skill names'] : []),
  ].join('; ');

const nextSteps = ({ panel, tool, skill }: TemplateFeatures, values: TemplateValues): string[] => [
  ...(skill ? [`Write the skill in \`${skillPath(values)}\`.`] : []),
  ...(panel
    ? [
        `Make the page in \`${PANEL_PATH}\` your own. By \`pluginBridge.invoke("fs.readText", { path })\` it makes the calls listed below, with its arguments by name. What pages can't call, and every name of your own, reaches the function \`onPanelInvoke(channel, payload)\` once \`main.js\` exports one.`,
      ]
    : []),
  ...(panel || tool
    ? ['Register commands and tools of your own in `main.js`, as it does with the first ones.']
    : ['Register commands and tools in `main.js`, through the global `wexa`.']),
  'When you call more of `wexa`, add the permission to `manifest.json`, and reload the plugin from the Extensions page: you are asked there whether it may have it.',
];

const fileScope = () => `
### File scope

\`manifest.json\` says where the plugin may write and delete:

\`\`\`json
${JSON.stringify({ fs: DEMO_FILES }, null, 2)}
\`\`\`

- Writing inside \`out/\` is silent.
- For a path outside the scope, the user is asked in a native dialog.
- Credential files (\`.env\`, \`.ssh/\`, \`*.pem\`) are refused, whatever the manifest says.
- \`"own": true\` reaches only what the plugin wrote itself.
- Deletes are non-recursive and go to the operating system's trash.
- Users see these globs word for word when they install the plugin.
`;

/** The new plugin's "README.md", for whoever goes on with it. */
export function readme(
  template: TemplateName,
  values: TemplateValues,
  features: TemplateFeatures,
): string {
  const { id, name, version } = values;
  return `# ${name}

Generated from the \`${template}\` template.

## Contributions

${bullets(contributions(features, values))}

## Develop

1. Load this folder as a development plugin from the Extensions page. From then on, the application reloads it on every save.
2. Verify the contributions: ${firstTries(features, values)}.
3. Validate and package the plugin with its command-line tool, or ask the agent to do it:

   \`\`\`sh
   wexa-plugin check .
   wexa-plugin pack .
   \`\`\`

   \`pack\` writes \`dist/${id}-${version}.wexaplug\`. It leaves out \`node_modules\`: bundle \`main.js\` and the packages that it needs into one file.

Install the resulting \`.wexaplug\` from the Extensions page to test it as a user would.

### Next steps

${bullets(nextSteps(features, values))}
${features.demo ? fileScope() : ''}
### Panel top drag band

The host reserves a transparent 46 px frameless drag band above panel content, with a fixed capsule of three window controls at its top right. Normal content is offset automatically, and every visible surface belongs to the plugin. For fixed or sticky content, use \`var(--wexa-plugin-titlebar-height, 46px)\`. A toolbar of the plugin may move the window with \`-webkit-app-region: drag\`; give the controls inside it \`-webkit-app-region: no-drag\`.

### What the plugin can call

All of this hangs on the global \`wexa\` of \`main.js\`, and answers with a promise; what it holds stands behind the arrow. What goes either way is JSON, with dates and bytes besides; a map or a set arrives empty. \`manifest.json\` has to name the permission that stands in parentheses, and under \`net.domains\` the hosts that the plugin calls. A host in the user's own network is named by its address, or ends in \`.local\`, \`.lan\` or \`.internal\`. The files that the plugin uses without a question stand under \`fs\`, as in \`"fs": { "read": { "root": "workspace", "scope": ["**/*.md"] } }\`; \`fs.glob\` finds no others, and patterns have \`*\`, \`**\` and \`?\`. Besides, \`wexa.events.on(event, handler)\` hears of \`workspace:changed\`, \`appearance:changed\`, \`session:turnEnded\`, \`session:modelChanged\`, \`plugin:settingsChanged\`, and of what sockets do: \`net:websocket:open\`, \`message\`, \`close\` and \`error\`. The \`context.signal\` of a tool aborts when the user stops the agent.

${bullets(apiLines())}

A page makes those calls that it may by \`pluginBridge.invoke(name, { … })\`, always with one object. It asks its user in the page itself: the windows of \`alert\` and \`confirm\` are too wide for a view. What the plugin writes by \`console.log\` stands in \`logs/app/plugin.log\` in the application's data folder, and so does each error of its pages that nothing has caught.

### What the manifest can contribute

Each of these is a member of \`contributes\` in \`manifest.json\`, and needs the permission in parentheses:

${bullets(contributionLines())}

The sheet of a theme does best to give \`:root\` other colours for \`--ds-paper\` and \`--ds-accent\`: all others follow from these two. Dialogs and questions take nothing else from it. \`app.setTheme\` wants the \`id\` that \`themes.list\` tells.
`;
}
