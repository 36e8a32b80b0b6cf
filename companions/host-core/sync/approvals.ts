import { createHash } from 'node:crypto';
import type { ConfigSyncApproval } from '#shared/host';
import type { OpenQuestion } from './rows.ts';

/** Longer ones would not be read. */
export const MAX_LABEL = 20_000;

const SECRETS = 'secrets';

export const digestOf = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex');

/** Secrets that came together are one question. */
const isSecret = (key: string, { reason }: OpenQuestion) =>
  key.startsWith('secret:') && reason !== 'conflict';

const idOf = (key: string, { reason }: OpenQuestion) => `${key}#${reason}`;

/** Whether the user is shown this question under that id. */
export const isBehind = (id: string, key: string, question: OpenQuestion): boolean =>
  id === (isSecret(key, question) ? SECRETS : idOf(key, question));

/** The open questions as the user sees them, by the keys of the records. */
export function approvalsOf(
  open: ReadonlyMap<string, readonly OpenQuestion[]>,
): ConfigSyncApproval[] {
  const approvals: ConfigSyncApproval[] = [];
  const secrets: OpenQuestion[] = [];
  const folders = new Set<string>();
  // The project itself asks for its folder, before its memory and its tasks do.
  const isProject = (key: string) => key.startsWith('project:');
  const entries = [...open].sort(([a], [b]) => Number(isProject(b)) - Number(isProject(a)));
  for (const [key, questions] of entries) {
    for (const question of questions) {
      const { mappingKey } = question;
      if (isSecret(key, question)) secrets.push(question);
      else if (!mappingKey || !folders.has(mappingKey)) {
        approvals.push({ ...question, id: idOf(key, question) });
      }
      if (mappingKey) folders.add(mappingKey);
    }
  }
  const [first] = secrets;
  if (!first) return approvals;
  const label = secrets.map((secret) => secret.label).join('\n');
  const digest = digestOf(secrets.map((secret) => secret.digest).sort());
  return [...approvals, { id: SECRETS, reason: first.reason, digest, label }];
}
