/** A model id that begins with one of these and "/", "-" or "." names that vendor. */
export const MODEL_VENDOR_PREFIXES: ReadonlySet<string> = new Set([
  'amazon',
  'anthropic',
  'aws',
  'azure',
  'cohere',
  'deepseek',
  'deepseek-ai',
  'gemini',
  'google',
  'meta',
  'meta-llama',
  'minimax',
  'mistral',
  'moonshot',
  'moonshotai',
  'openai',
  'qwen',
  'tencent',
  'x-ai',
  'xai',
  'z-ai',
  'zai',
  'zhipuai',
]);

export const THINKING_SUFFIX_REGEX = /[-:](?:thinking|think)$/i;
export const ENDPOINT_SUFFIX_REGEX = /[-:](?:agent|latest)$/i;

/** The id without the endings that name a variant of the same model. */
export function stripVariantSuffix(id: string): string {
  let before: string;
  let rest = id;
  do {
    before = rest;
    rest = rest.replace(THINKING_SUFFIX_REGEX, '').replace(ENDPOINT_SUFFIX_REGEX, '');
  } while (rest !== before);
  return rest;
}

export function pathLeaf(id: string): string {
  return id.slice(id.lastIndexOf('/') + 1);
}

/** A date at the end of an id: "-2024-08-06", "-20240806" or "-0806". */
const RELEASE_SUFFIXES = [
  /[-._]\d{4}[-._](?<month>\d{1,2})[-._](?<day>\d{1,2})$/,
  /[-._](?:19|2\d)\d{2}(?<month>\d{2})(?<day>\d{2})$/,
  /[-._](?<month>\d{2})(?<day>\d{2})$/,
];

/** In a leap year, since the year may be missing. */
const DAYS_OF_MONTH = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];

/** The id without the date of its release. */
export function stripReleaseSuffix(id: string): string {
  for (const suffix of RELEASE_SUFFIXES) {
    const date = suffix.exec(id);
    if (!date) continue;
    const day = Number(date.groups?.day);
    const days = DAYS_OF_MONTH[Number(date.groups?.month) - 1] ?? 0;
    return day >= 1 && day <= days ? id.slice(0, date.index) : id;
  }
  return id;
}

/** Whether two ids are the same as a user types them. An empty id is the same as none. */
export function modelIdsEqual(
  candidate: string | null | undefined,
  requested: string | null | undefined,
): boolean {
  const id = requested?.trim().toLowerCase();
  return Boolean(id) && candidate?.trim().toLowerCase() === id;
}
