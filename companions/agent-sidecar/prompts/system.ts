import { platform, release } from 'node:os';
import type { SessionMode } from '#shared/chat';
import type { SidecarParams } from '#shared/sidecar';

const IDENTITY = `You are Tessary, a coding assistant on the user's desktop. You work in the user's project with the tools you are given, until the task is done.`;

/** Everything that the model is told before the conversation. */
export function systemPrompt(params: SidecarParams, _mode: SessionMode, now = new Date()): string {
  const place = [
    `Project: ${params.projectPath ?? 'none'}`,
    `Scratch folder: ${params.scratchDir}`,
    `Platform: ${platform()} ${release()}`,
    `Shell: ${params.commandShell.label}`,
    `Date: ${now.toISOString().slice(0, 10)}`,
  ].join('\n');
  return [IDENTITY, place].join('\n\n');
}
