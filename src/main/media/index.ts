/** Pictures and films that the service makes for the agent. */
export { createPlatformMediaTool } from './orders/tool.ts';
export { createImageGenerationTool } from './pictures/tool.ts';
