/*
 * Describes the surroundings as one block: the project or its absence, the scratch folder, the
 * system, the shell and the local date as year-month-day, which the en-CA locale gives.
 */
import { platform, release } from 'node:os';
import type { SidecarParams } from '#shared/sidecar';

/**
 * Partial, since a platform without an entry is shown by its Node name, such as freebsd.
 */
const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'macOS',
  linux: 'Linux',
  win32: 'Windows',
};

/** The prompt's part about the project, its folders, the command shell and the date. */
export function placePrompt(
  { projectPath, scratchDir, commandShell }: SidecarParams,
  now = new Date(),
): string {
  const project = projectPath
    ? `Project: ${projectPath} (relative paths start here)`
    : 'Project: none. Commands and relative paths start in the scratch folder. Ask the user to open a folder when the task needs one.';
  return `# Where you are
${project}
Scratch folder, for files that are not part of the project: ${scratchDir}
System: ${SYSTEMS[platform()] ?? platform()} ${release()}, commands run in ${commandShell.label}
Today: ${now.toLocaleDateString('en-CA')}`;
}
