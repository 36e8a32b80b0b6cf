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

/** Whether two ids name the same model of the catalogue, whichever vendor path they carry. */
export function catalogModelIdsMatch(candidate: string, requested: string): boolean {
  const [left, right] = [candidate, requested].map((id) => id.trim().toLowerCase());
  return Boolean(left && right) && pathLeaf(left ?? '') === pathLeaf(right ?? '');
}
