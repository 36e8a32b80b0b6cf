/*
 * Tells the model which tools the desktop offers it and what arguments they take. Each entry pairs
 * a description with a JSON schema, which schemaOf builds from zod once, when the module loads.
 * desktopTools picks the entries that fit a session, and host-tools.ts wraps each of them so that
 * a call goes to the host by name with its arguments. The zod objects are not kept, so nothing
 * here holds a call against them: limits such as a length of 4 to 15 seconds only reach the model
 * through the schema.
 */
import * as z from 'zod';
import { IMAGE_RATIOS, VIDEO_RATIOS } from '#shared/media';
import type { LaunchTool, SidecarParams } from '#shared/sidecar';
import type { DesktopTool } from '#shared/tools';
import { schemaOf } from './tool.ts';

/**
 * Shared by the three plugin tools, so that scaffolding, checking and packing describe the folder
 * to the model in the same words. A change here changes the schema of all three.
 */
const directory = z.string().describe('Folder of the plugin, relative to the project.');

/** Descriptions for the model of the tools that the desktop runs itself, in this order. */
const DESCRIPTIONS: Record<DesktopTool, Pick<LaunchTool, 'description' | 'parameters'>> = {
  Skill: {
    description: 'Reads the instructions of a skill. Call it before you do what the skill is for.',
    parameters: schemaOf({ id: z.string().describe('Id from the list of skills.') }),
  },
  BrowserPreview: {
    description:
      'Shows an HTML file of the project to the user in the built-in browser. The page reloads when its files change.',
    parameters: schemaOf({ path: z.string().describe('Path of the HTML file.') }),
  },
  GenerateImages: {
    description:
      'Makes or edits pictures. Every picture costs the user money: make only what was asked for. The answer names the files.',
    parameters: schemaOf({
      items: z
        .array(
          z.object({
            prompt: z.string().describe('What the picture shows.'),
            count: z.int().min(1).max(10).optional().describe('How many of it, 1 by default.'),
            images: z
              .array(z.string())
              .max(4)
              .optional()
              .describe('Paths of pictures to edit or to go by.'),
          }),
        )
        .min(1)
        .max(10)
        .describe('At most 10 pictures in all.'),
    }),
  },
  PlatformMedia: {
    description:
      'Makes videos with the service, fetches them, and tells what they cost. A video takes minutes and costs the user money: never send the same order twice. When an order was cut short, go on with its receipt or task id.',
    parameters: schemaOf({
      operation: z.enum([
        'video-create',
        'video-status',
        'video-download',
        'image',
        'image-download',
        'billing',
      ]),
      prompt: z.string().optional().describe('For "video-create" and "image".'),
      seconds: z.int().min(4).max(15).optional().describe('Length of the video.'),
      resolution: z.enum(['768P', '2K']).optional(),
      ratio: z
        .string()
        .optional()
        .describe(`For images ${IMAGE_RATIOS.join(', ')}. For videos ${VIDEO_RATIOS.join(', ')}.`),
      count: z.int().min(1).max(10).optional().describe('Number of images.'),
      images: z.array(z.string()).optional().describe('Paths or addresses to go by.'),
      videos: z.array(z.string()).optional(),
      audios: z.array(z.string()).optional(),
      taskId: z.string().optional().describe('The order to look at, for the other operations.'),
      receipt: z.string().optional().describe('Path of the receipt of an order.'),
    }),
  },
  PluginScaffold: {
    description:
      'Writes a new plugin for this application into an empty folder of the project, and loads it. Read its README.md before you go on: it lists what a plugin can call, and with which permission. A plugin that is loaded is loaded again whenever its files change.',
    parameters: schemaOf({
      directory,
      template: z
        .enum(['panel-basic', 'agent-tool-basic', 'skill-pack', 'full-demo'])
        .describe('A window of its own, a tool for you, instructions for you, or all of these.'),
      id: z.string().optional(),
      name: z.string().optional(),
    }),
  },
  PluginCheck: {
    description: 'Checks a plugin of the project for faults.',
    parameters: schemaOf({ directory }),
  },
  PluginPack: {
    description: 'Packs a plugin of the project into a file that can be installed.',
    parameters: schemaOf({ directory }),
  },
};

/** The tools that work in this desktop, and that there is something to do for. */
export function desktopTools({
  desktopTools: working,
  pluginSkills,
}: Pick<SidecarParams, 'desktopTools' | 'pluginSkills'>): LaunchTool[] {
  // The order comes from DESCRIPTIONS, not from the list of working tools, because Object.entries
  // keeps the order in which the keys were written. A working name without an entry there is
  // dropped. Skill needs at least one plugin skill as well: with "PluginPack" and "Skill" working
  // and no skills, the result is PluginPack alone; with one skill it is Skill, then PluginPack.
  // The name is added last because the entries hold only description and parameters.
  return Object.entries(DESCRIPTIONS)
    .filter(([name]) => working.includes(name) && (name !== 'Skill' || pluginSkills.length > 0))
    .map(([name, told]) => ({ name, ...told }));
}
