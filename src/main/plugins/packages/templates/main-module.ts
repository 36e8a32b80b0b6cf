/*
 * Builds the source text of a generated plugin's main.js from the features of a template and the
 * values of the new plugin. mainJs looks up the features and lets onLoad and onUnload assemble the
 * statements for the two functions that the generated module exports. Both take command ids from
 * commandsOf and the tool's name from ECHO_TOOL, so the plugin unregisters under the same names
 * that it registered. Values enter the generated statements as literals made by code(), while the
 * name in the opening block comment needs an escape of its own.
 */
import {
  commandsOf,
  ECHO_TOOL,
  greetingOf,
  notePath,
  TEMPLATES,
  type TemplateFeatures,
  type TemplateName,
  type TemplateValues,
} from './features.ts';

/** A value as JavaScript. A name can't leave its quotes. */
const code = (value: unknown) => JSON.stringify(value);

/** A list of words on one line, as one would write it. */
const list = (words: readonly string[]) => `[${words.map(code).join(', ')}]`;

/**
 * Each entry of run becomes one line in the body of the command's run method. An entry must not
 * hold a raw line break, or only its first line would get the indent; code() turns breaks inside
 * values into escapes.
 */
const command = (
  { id, title, keywords }: { id: string; title: string; keywords: string[] },
  run: string[],
) => `  await wexa.commands.register({
    id: ${code(id)},
    title: ${code(title)},
    keywords: ${list(keywords)},
    async run() {
${run.map((line) => `      ${line}`).join('\n')}
    },
  });`;

/**
 * The schema is spelled out here, while the manifest takes its copy from ECHO_TOOL, so a change to
 * one has to be made in the other too.
 */
const ECHO = `  await wexa.agent.registerTool({
    name: ${code(ECHO_TOOL.name)},
    description: ${code(ECHO_TOOL.description)},
    risk: ${code(ECHO_TOOL.risk)},
    schema: {
      type: "object",
      properties: { text: { type: "string" } },
      required: ["text"],
    },
    async execute(args) {
      return { ok: true, echo: String(args.text ?? ""), pluginId: wexa.plugin.getId() };
    },
  });`;

const SETTINGS = `  let settings = await wexa.plugin.getSettings();
  wexa.events.on("plugin:settingsChanged", (changed) => {
    settings = changed;
  });`;

/** The steps of the plugin's start, one for each contribution. */
function onLoad({ panel, tool, demo }: TemplateFeatures, values: TemplateValues): string[] {
  const { open, writeNote, cleanNote } = commandsOf(values);
  const note = notePath(values);
  const greeting = code(greetingOf(values));
  const openPanel = command(open, [
    `await wexa.ui.openPanel({ title: ${code(values.name)} });`,
    `await wexa.ui.showToast(${demo ? `settings.greeting || ${greeting}` : greeting});`,
  ]);
  const write = command(writeNote, [
    '// This path is in the write scope of manifest.json, so the user is not asked.',
    `const text = ${code(`# ${values.name}\n\nWritten by the plugin.\n`)};`,
    `await wexa.fs.writeText(${code(note)}, text);`,
    `await wexa.ui.showToast(${code(`Wrote ${note}`)});`,
  ]);
  const clean = command(cleanNote, [
    `await wexa.fs.remove(${code(note)});`,
    `await wexa.ui.showToast(${code(`Moved ${note} to the trash`)});`,
  ]);
  // SETTINGS has to come first: it declares the settings variable that the demo's open command
  // reads when it runs.
  const pieces = [
    ...(demo ? [SETTINGS] : []),
    ...(panel ? [openPanel] : []),
    ...(tool ? [ECHO] : []),
    ...(demo ? [write, clean] : []),
  ];
  const greet = `  await wexa.ui.showToast(${code(`${values.name} skills are active.`)});`;
  return pieces.length > 0 ? pieces : [greet];
}

function onUnload({ panel, tool, demo }: TemplateFeatures, values: TemplateValues): string[] {
  const { open, writeNote, cleanNote } = commandsOf(values);
  const unregister = ({ id }: { id: string }) => `  await wexa.commands.unregister(${code(id)});`;
  const lines = [
    ...(panel ? [unregister(open)] : []),
    ...(tool ? [`  await wexa.agent.unregisterTool(${code(ECHO_TOOL.name)});`] : []),
    ...(demo ? [unregister(writeNote), unregister(cleanNote)] : []),
  ];
  return lines.length > 0
    ? lines
    : ['  // Nothing was registered, so there is nothing to tear down.'];
}

/** The text of the new plugin's "main.js". */
export function mainJs(template: TemplateName, values: TemplateValues): string {
  const features = TEMPLATES[template];
  return `/*
 * ${values.name.replaceAll('*/', '* /')} — Wexa-Desktop plugin entry.
 *
 * The host provides the global \`wexa\`. It answers a call only when manifest.json declares the
 * permission for it.
 */

async function onLoad() {
${onLoad(features, values).join('\n\n')}
}

async function onUnload() {
${onUnload(features, values).join('\n')}
}

module.exports = { onLoad, onUnload };
`;
}
