/** The features that a template shows. */
export interface TemplateFeatures {
  /** A page of its own, and the command that opens it. */
  panel?: true;
  /** A tool for the agent. */
  tool?: true;
  /** A document that tells the agent how to do something. */
  skill?: true;
  /** Settings, a shortcut and files, on top of all the others. */
  demo?: true;
}

export const TEMPLATES = {
  'panel-basic': { panel: true },
  'agent-tool-basic': { tool: true },
  'skill-pack': { skill: true },
  'full-demo': { panel: true, tool: true, skill: true, demo: true },
} as const satisfies Record<string, TemplateFeatures>;

export type TemplateName = keyof typeof TEMPLATES;

export const isTemplateName = (name: string): name is TemplateName =>
  Object.hasOwn(TEMPLATES, name);

export const TEMPLATE_NAMES = Object.keys(TEMPLATES).filter(isTemplateName);

/** The values that differ between two plugins of one template. */
export interface TemplateValues {
  id: string;
  /** Any text: each place writes it so that it stays a text. */
  name: string;
  version: string;
  /** Begins the names of commands and files. */
  slug: string;
}

/** The folder of the project in which the demo writes. */
const OUT_DIR = 'out';
export const OUT_SCOPE = `${OUT_DIR}/**`;
export const notePath = ({ slug }: TemplateValues) => `${OUT_DIR}/${slug}-note.md`;
export const skillPath = ({ slug }: TemplateValues) => `skills/${slug}.md`;
export const PANEL_PATH = 'renderer/index.html';

export const commandsOf = ({ name, slug }: TemplateValues) => ({
  open: { id: `${slug}.open`, title: `${name}: Open Panel`, keywords: [slug] },
  writeNote: {
    id: `${slug}.write-note`,
    title: `${name}: Write demo note`,
    keywords: [slug, 'note'],
  },
  cleanNote: {
    id: `${slug}.clean-note`,
    title: `${name}: Delete demo note`,
    keywords: [slug, 'clean'],
  },
});

export const ECHO_TOOL = {
  name: 'echo_text',
  description: 'Echo text back to the agent.',
  risk: 'low',
  schema: {
    type: 'object',
    properties: { text: { type: 'string' } },
    required: ['text'],
  },
};

export const greetingOf = ({ name }: TemplateValues) => `Hello from ${name}`;
