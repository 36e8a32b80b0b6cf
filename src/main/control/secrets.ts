import { REDACTED, SECRET_MEMBER } from '#main/log';
import { type JsonRecord, record } from '#shared/values';

/** Members that hold a secret wherever they stand. */
const SECRET_FIELD_NAMES = new Set([
  'secretvalue',
  'secret_value',
  'apikey',
  'api_key',
  'clientsecret',
  'client_secret',
  'accesstoken',
  'refreshtoken',
  'password',
  'passwd',
]);

/** In these, people choose the names: of headers, and of variables of an environment. */
const MAPS = new Set(['headers', 'env', 'environment']);

/** The value with something else, or nothing, in place of its secrets. Without any it is the same. */
function replaceSecrets(value: unknown, put: string | undefined, isMap = false): unknown {
  if (Array.isArray(value)) {
    const entries = value.map((entry) => replaceSecrets(entry, put));
    return entries.some((entry, at) => entry !== value[at]) ? entries : value;
  }
  const members = record(value);
  if (!members) return value;
  // A setting of a plugin says its name beside its value.
  const holdsSecret = typeof members.key === 'string' && SECRET_MEMBER.test(members.key);
  let safe: JsonRecord | undefined;
  for (const [name, member] of Object.entries(members)) {
    const known = name.toLowerCase();
    const isSecret =
      SECRET_FIELD_NAMES.has(known) ||
      (isMap && SECRET_MEMBER.test(name)) ||
      (holdsSecret && name === 'value' && typeof member === 'string');
    // Without a value, or with a yes or no, it only says whether there is one.
    const hides = isSecret && member && member !== true;
    const next = hides ? put : replaceSecrets(member, put, MAPS.has(known));
    if (next === member) continue;
    safe ??= { ...members };
    if (next === undefined) delete safe[name];
    else safe[name] = next;
  }
  return safe ?? value;
}

/** Takes secrets out of what others send: they are only entered in the window. */
export const stripSecretMaterial = (value: unknown) => replaceSecrets(value, undefined);

/** Hides secrets in what others get, so that they still see that there is one. */
export const withSecretsHidden = (value: unknown) => replaceSecrets(value, REDACTED);
