/*
 * Holds the table of vendor endpoints and finds the entry that a provider's stored fields point
 * to. `matchNamedPreset` asks `presetByUrl` first, then looks at the API style and last at the
 * vendor key. Addresses and keys are normalised before they are compared, so differences in typing
 * don't matter. Lookups take the first hit, which makes the order of the table part of the result.
 */
import { withoutEnd } from '#shared/values';
import { API_STYLES, type ApiStyle } from './records.ts';
import { TESSARY_BASE_URL, TESSARY_NAME, TESSARY_VENDOR_KEY } from './service.ts';

/**
 * The comparison is exact, without trimming or change of case, so ` responses` falls back to chat
 * completions like null or an unknown style.
 */
export function normalizeApiStyle(value: unknown): ApiStyle {
  return API_STYLES.find((style) => style === value) ?? 'chat_completions';
}

/** A vendor's published endpoint. */
export interface EndpointPreset {
  /**
   * Must be unique. `presetByUrl` builds ids by adding `-coding-plan` to a vendor's id, so
   * renaming such a preset breaks that lookup.
   */
  id: string;
  /**
   * Write it in lower case with hyphens, as it is compared with a normalised key. Presets may
   * share it; the first in the table then answers for it.
   */
  vendorKey: string;
  name: string;
  baseUrl: string;
  apiStyle: ApiStyle;
  /** Text key of the name in the user's language. */
  labelKey: string;
  /** Other vendor keys that mean the same. */
  aliases?: readonly string[];
  /** Speaks chat completions with that vendor's way of thinking. */
  zhipuCompat?: true;
}

/**
 * `more` is spread last and so can replace the derived values. The label `Openai` gives the text
 * key `settings.presetOpenai`, and the vendor key equals the id unless `more` says otherwise.
 */
const preset = (
  id: string,
  label: string,
  name: string,
  baseUrl: string,
  more: Partial<EndpointPreset> = {},
): EndpointPreset => ({
  id,
  vendorKey: id,
  name,
  baseUrl,
  apiStyle: 'chat_completions',
  labelKey: `settings.preset${label}`,
  ...more,
});

const anthropic = { apiStyle: 'anthropic_messages' } as const;
const zhipu = { zhipuCompat: true } as const;

export const OPENCODE_GO_API_STYLE = 'opencode_go';
export const OPENCODE_GO_NAME = 'OpenCode Go';
export const OPENCODE_GO_BASE_URL = 'https://opencode.ai/zen/go/v1';

/**
 * Order counts where a vendor key repeats: `minimax-cn` has to stand before `minimax-cn-openai` to
 * be found by that key. The id `opencode_go` can't equal a normalised key because of its
 * underscore; its vendor key `opencode-go` does.
 */
export const NAMED_ENDPOINT_PRESETS: readonly EndpointPreset[] = [
  preset(TESSARY_VENDOR_KEY, 'Tessary', TESSARY_NAME, TESSARY_BASE_URL),
  preset('openai', 'Openai', 'OpenAI', 'https://api.openai.com/v1'),
  preset('anthropic', 'Anthropic', 'Anthropic', 'https://api.anthropic.com', anthropic),
  preset('google', 'Google', 'Google Gemini', 'https://generativelanguage.googleapis.com/v1beta', {
    apiStyle: 'google_generative_ai',
    aliases: ['gemini'],
  }),
  preset('openrouter', 'Openrouter', 'OpenRouter', 'https://openrouter.ai/api/v1'),
  preset('groq', 'Groq', 'Groq', 'https://api.groq.com/openai/v1'),
  preset('xai', 'Xai', 'xAI', 'https://api.x.ai/v1', { aliases: ['x-ai'] }),
  preset('mistral', 'Mistral', 'Mistral', 'https://api.mistral.ai/v1'),
  preset('togetherai', 'Together', 'Together AI', 'https://api.together.xyz/v1'),
  preset('fireworks-ai', 'Fireworks', 'Fireworks', 'https://api.fireworks.ai/inference/v1'),
  preset('opencode_go', 'OpenCodeGo', OPENCODE_GO_NAME, OPENCODE_GO_BASE_URL, {
    vendorKey: 'opencode-go',
    labelKey: 'settings.apiStyleOpenCodeGo',
    apiStyle: OPENCODE_GO_API_STYLE,
  }),
  preset('zai', 'ZaiApi', 'Z.AI', 'https://api.z.ai/api/paas/v4', { ...zhipu, aliases: ['z-ai'] }),
  preset(
    'zai-coding-plan',
    'ZaiCodingPlan',
    'Z.AI Coding Plan',
    'https://api.z.ai/api/coding/paas/v4',
    zhipu,
  ),
  preset('deepseek', 'Deepseek', 'DeepSeek', 'https://api.deepseek.com', {
    aliases: ['deepseek-ai'],
  }),
  preset(
    'alibaba-cn',
    'AlibabaCn',
    'Qwen (DashScope)',
    'https://dashscope.aliyuncs.com/compatible-mode/v1',
    { aliases: ['qwen'] },
  ),
  preset('moonshotai-cn', 'MoonshotCn', 'Moonshot / Kimi', 'https://api.moonshot.cn/v1', {
    aliases: ['moonshot'],
  }),
  preset('zhipuai', 'ZhipuApi', 'Zhipu AI', 'https://open.bigmodel.cn/api/paas/v4', zhipu),
  preset(
    'zhipuai-coding-plan',
    'ZhipuCodingPlan',
    'Zhipu AI Coding Plan',
    'https://open.bigmodel.cn/api/coding/paas/v4',
    zhipu,
  ),
  preset('siliconflow-cn', 'SiliconflowCn', 'SiliconFlow', 'https://api.siliconflow.cn/v1'),
  preset('volcengine', 'Volcengine', 'Volcengine Ark', 'https://ark.cn-beijing.volces.com/api/v3'),
  preset('minimax-cn', 'MinimaxCn', 'MiniMax', 'https://api.minimaxi.com/anthropic', anthropic),
  preset(
    'minimax-cn-openai',
    'MinimaxCnOpenai',
    'MiniMax (OpenAI)',
    'https://api.minimaxi.com/v1',
    { vendorKey: 'minimax-cn' },
  ),
  preset('xiaomi', 'Xiaomi', 'Xiaomi', 'https://api.xiaomimimo.com/v1'),
  preset('kimi-for-coding', 'KimiCoding', 'Kimi For Coding', 'https://api.kimi.com/coding/v1'),
  preset('ant-ling', 'AntLing', 'Ant Ling', 'https://api.ant-ling.com/v1'),
  preset('baseten', 'Baseten', 'Baseten', 'https://inference.baseten.co/v1'),
  preset('cerebras', 'Cerebras', 'Cerebras', 'https://api.cerebras.ai/v1'),
  preset('huggingface', 'Huggingface', 'Hugging Face', 'https://router.huggingface.co/v1'),
  preset('meta', 'Meta', 'Meta', 'https://api.llama.com/compat/v1', { aliases: ['meta-llama'] }),
  preset(
    'minimax',
    'MinimaxIntl',
    'MiniMax (International)',
    'https://api.minimax.io/anthropic',
    anthropic,
  ),
  preset('moonshotai', 'MoonshotIntl', 'Moonshot AI (International)', 'https://api.moonshot.ai/v1'),
  preset('nvidia', 'Nvidia', 'NVIDIA', 'https://integrate.api.nvidia.com/v1'),
  preset('opencode', 'OpenCodeZen', 'OpenCode Zen', 'https://opencode.ai/zen/v1'),
  preset('vercel', 'VercelGateway', 'Vercel AI Gateway', 'https://ai-gateway.vercel.sh/v1'),
  preset(
    'alibaba-token-plan',
    'AlibabaTokenPlan',
    'Qwen Token Plan',
    'https://token-plan.ap-southeast-1.maas.aliyuncs.com/compatible-mode/v1',
  ),
  preset(
    'alibaba-token-plan-cn',
    'AlibabaTokenPlanCn',
    'Qwen Token Plan (China)',
    'https://token-plan.cn-beijing.maas.aliyuncs.com/compatible-mode/v1',
  ),
  preset(
    'xiaomi-token-plan-cn',
    'XiaomiTokenPlanCn',
    'Xiaomi Token Plan (China)',
    'https://token-plan-cn.xiaomimimo.com/v1',
  ),
  preset(
    'xiaomi-token-plan-ams',
    'XiaomiTokenPlanAms',
    'Xiaomi Token Plan (Europe)',
    'https://token-plan-ams.xiaomimimo.com/v1',
  ),
  preset(
    'xiaomi-token-plan-sgp',
    'XiaomiTokenPlanSgp',
    'Xiaomi Token Plan (Singapore)',
    'https://token-plan-sgp.xiaomimimo.com/v1',
  ),
];

/** For comparing: scheme, host and path, without what may differ between two ways to type them. */
export function normalizeEndpointUrl(value: string | null | undefined): string | undefined {
  const text = value?.trim();
  if (!text) return undefined;
  // Text that is no URL, such as a half-typed address, can still be compared, but here the path is
  // lowered with the rest.
  if (!URL.canParse(text)) return withoutEnd(text, '/').toLowerCase();
  const { protocol, host, pathname } = new URL(text);
  return `${protocol}//${host}${withoutEnd(pathname, '/')}`;
}

/**
 * Null and undefined give an empty key, and ` OpenCode_Go ` gives `opencode-go`.
 */
export function normalizedVendorKey(value: string | null | undefined): string {
  return (value ?? '').trim().toLowerCase().replaceAll('_', '-');
}

/** Vendors whose two plans differ by a part of the path only. */
const PLAN_HOSTS: [start: string, id: string][] = [
  ['https://open.bigmodel.cn/', 'zhipuai'],
  ['https://api.z.ai/', 'zai'],
];

export function presetByUrl(url: string | null | undefined): EndpointPreset | undefined {
  const address = normalizeEndpointUrl(url);
  if (!address) return undefined;
  const exact = NAMED_ENDPOINT_PRESETS.find(
    ({ baseUrl }) => normalizeEndpointUrl(baseUrl) === address,
  );
  // The added slash lets a bare host match, since normalising took its own slash away. The slash
  // that ends each start keeps a longer host name with the same beginning from matching.
  const vendor = PLAN_HOSTS.find(([start]) => `${address}/`.startsWith(start))?.[1];
  if (exact || !vendor) return exact;
  const id = address.includes('/coding/') ? `${vendor}-coding-plan` : vendor;
  return NAMED_ENDPOINT_PRESETS.find((row) => row.id === id);
}

/** The preset that a provider was made from, as far as its row still tells. */
export function matchNamedPreset({
  baseUrl,
  vendorKey,
  apiStyle,
}: {
  baseUrl?: string | null;
  vendorKey?: string | null;
  apiStyle?: string | null;
}): EndpointPreset | undefined {
  // The address outweighs style and key, so a row whose address now belongs to another vendor is
  // matched to that vendor.
  const byUrl = presetByUrl(baseUrl);
  if (byUrl) return byUrl;
  if (apiStyle === OPENCODE_GO_API_STYLE) {
    // The style alone settles it, whatever the address or key, as a single preset has it.
    return NAMED_ENDPOINT_PRESETS.find((row) => row.apiStyle === OPENCODE_GO_API_STYLE);
  }
  const key = normalizedVendorKey(vendorKey);
  // `custom` stands for no vendor, and an empty key gives no clue; both end without a preset.
  if (!key || key === 'custom') return undefined;
  return NAMED_ENDPOINT_PRESETS.find((row) =>
    [row.vendorKey, row.id, ...(row.aliases ?? [])].includes(key),
  );
}
