import { createHash } from 'node:crypto';
import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { isAbsolute, join, relative, sep } from 'node:path';
import { readRegularFileSync } from '#node/files';
import type { PlanArtifact } from '#shared/chat';
import { CodedError, messageOf } from '#shared/errors';
import { cutText } from '#shared/values';

/** The folder of a project for the plans that its agent wrote. */
const FOLDER = '.wexa/plans';
const NAME_CHARACTERS = 60;
const NAMES_TRIED = 100;

const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex');

/** The title as a file name: its letters and digits, with hyphens between the words. */
export function planFileName(title: string, fallback: string): string {
  const words =
    title
      .normalize()
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return cutText(words.join('-'), NAME_CHARACTERS).replace(/-$/, '') || fallback;
}

function planFolder(projectPath: string): string {
  const project = realpathSync(projectPath);
  let folder = projectPath;
  // One by one: below a link that leads out, not even a folder is made.
  for (const name of FOLDER.split('/')) {
    folder = join(folder, name);
    mkdirSync(folder, { recursive: true });
    const way = relative(project, realpathSync(folder));
    if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) {
      throw new CodedError('PLAN_ARTIFACT_PATH_UNSAFE', `${FOLDER} leads out of the project`);
    }
  }
  return folder;
}

/** Writes a plan into a new file of the project; no file that is there already is touched. */
export function writePlan(projectPath: string, name: string, plan: string): PlanArtifact {
  let folder: string;
  try {
    folder = planFolder(projectPath);
  } catch (error) {
    if (error instanceof CodedError) throw error;
    throw new CodedError('PLAN_ARTIFACT_WRITE_FAILED', messageOf(error));
  }
  for (let attempt = 1; attempt <= NAMES_TRIED; attempt += 1) {
    const file = attempt === 1 ? `${name}.md` : `${name}-${attempt}.md`;
    try {
      writeFileSync(join(folder, file), plan, { flag: 'wx' });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      rmSync(join(folder, file), { force: true });
      throw new CodedError('PLAN_ARTIFACT_WRITE_FAILED', messageOf(error));
    }
    return {
      relativePath: `${FOLDER}/${file}`,
      sha256: sha256(plan),
      sizeBytes: Buffer.byteLength(plan),
    };
  }
  throw new CodedError(
    'PLAN_ARTIFACT_COLLISION_LIMIT',
    `${FOLDER} has too many plans named ${name}`,
  );
}

export function removePlan(projectPath: string, { relativePath }: PlanArtifact): void {
  rmSync(join(projectPath, relativePath), { force: true });
}

/** Fails unless the file still holds what the user was shown. */
export function requireUnchanged(projectPath: string, artifact: PlanArtifact): void {
  const { relativePath: place } = artifact;
  let content: Buffer;
  try {
    const path = join(projectPath, place);
    // More than there was is a change as well.
    content = readRegularFileSync(path, artifact.sizeBytes + 1).bytes;
  } catch {
    throw new CodedError('PLAN_ARTIFACT_NOT_READY', `${place} cannot be read`, { place });
  }
  if (sha256(content) !== artifact.sha256) {
    throw new CodedError(
      'PLAN_ARTIFACT_HASH_MISMATCH',
      `${place} was changed since it was submitted; reject it and ask for a new one`,
      { place },
    );
  }
}
