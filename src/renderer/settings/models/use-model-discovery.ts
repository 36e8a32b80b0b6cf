import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { api } from '#renderer/foundation';
import { messageOf } from '#shared/errors';
import type { ModelListResult } from '#shared/ipc';
import {
  type ApiStyle,
  type ModelBinding,
  type ModelInfo,
  type ProviderRow,
  TESSARY_BASE_URL,
} from '#shared/models';
import { classifyModelFetchError } from './rules/fetch-failures.ts';
import { recommendModels } from './rules/recommendations.ts';

export interface ModelDiscovery {
  /** "ready": a list is there. It may come from elsewhere than the service; then `error` says why. */
  status: 'idle' | 'loading' | 'ready' | 'error';
  /** While it loads, those of the last list. */
  models: readonly ModelInfo[];
  source?: ModelListResult['source'];
  error?: string | undefined;
}

const IDLE_DISCOVERY: ModelDiscovery = { status: 'idle', models: [] };

/** The pause in typing a key after which its models are asked for. */
const DISCOVERY_DEBOUNCE_MS = 600;

export interface DiscoveryOptions {
  /** True when there is a key to ask with. */
  isActive: boolean;
  /** The key as far as it was typed. Without one, the provider's stored key counts. */
  apiKey: string;
  apiStyle: ApiStyle;
  headers: Record<string, string>;
  /** The provider that is edited. */
  provider: ProviderRow | undefined;
}

/** The models that the service offers for this key, kept up while the key is edited. */
export function useModelDiscovery(options: DiscoveryOptions) {
  const { isActive, apiKey, apiStyle, headers, provider } = options;
  const [discovery, setDiscovery] = useState(IDLE_DISCOVERY);
  /** The last request; answers to older ones are dropped. */
  const latest = useRef<object>(undefined);
  const shownStyle = useRef(apiStyle);
  const headersText = JSON.stringify(headers);
  const providerId = provider?.id;

  const fetchModels = async (isReload: boolean) => {
    const request = {};
    latest.current = request;
    const show = (next: ModelDiscovery) => latest.current === request && setDiscovery(next);
    let known = isReload ? discovery.models : [];
    setDiscovery(({ models, source }) => ({
      status: 'loading',
      models,
      ...(source && { source }),
    }));
    if (providerId && !isReload) {
      const cached = await api
        .listProviderModels({ providerId, source: 'cache' })
        .catch(() => undefined);
      if (cached?.models.length) {
        known = cached.models;
        show({ status: 'loading', models: known, source: cached.source });
      }
    }
    if (latest.current !== request) return;
    try {
      const { models, source, error } = await api.listProviderModels({
        ...(providerId && { providerId }),
        baseUrl: TESSARY_BASE_URL,
        ...(apiKey.trim() && { apiKey }),
        apiStyle,
        ...(headersText !== '{}' && { headers }),
      });
      const isFound = models.length > 0;
      show({
        status: isFound ? 'ready' : 'error',
        models: isFound ? models : known,
        source,
        error,
      });
    } catch (error) {
      show({ status: 'error', models: known, error: messageOf(error) });
    }
  };

  const begin = useEffectEvent(() => void fetchModels(false));
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is asked for has changed with these
  useEffect(() => {
    const isOtherStyle = shownStyle.current !== apiStyle;
    shownStyle.current = apiStyle;
    latest.current = undefined;
    if (!isActive || isOtherStyle) setDiscovery(IDLE_DISCOVERY);
    if (!isActive) return;
    const isOpening = providerId !== undefined && apiKey.trim() === '' && !isOtherStyle;
    const timer = setTimeout(begin, isOpening ? 0 : DISCOVERY_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [isActive, apiKey, apiStyle, headersText, providerId]);
  useEffect(
    () => () => {
      latest.current = undefined;
    },
    [],
  );

  const canReload = isActive && discovery.status !== 'loading';
  return { discovery, canReload, reload: () => void (canReload && fetchModels(true)) };
}

/** Whether the list tells what the service offers. Some services publish none of their own. */
export function isDiscoveryUsable({ status, source, error }: ModelDiscovery): boolean {
  if (status !== 'ready') return false;
  if (source !== 'catalog') return source === 'remote';
  return !error || classifyModelFetchError(error).summaryKey === 'settings.modelsFetchNotFound';
}

/**
 * Proposes the models of a new provider, anew with every list, until the user has a hand in them:
 * what the user changes goes through the `setModels` that this returns.
 */
export function useAutoPickedModels(options: {
  isEnabled: boolean;
  /** Identifies the service. With another one, earlier proposals no longer count. */
  serviceKey: string;
  discovery: ModelDiscovery;
  setModels(models: ModelBinding[]): void;
}) {
  const { isEnabled, serviceKey, discovery, setModels } = options;
  const isTouched = useRef(false);
  const lastKey = useRef(serviceKey);
  const [isAutoPicked, setAutoPicked] = useState(false);

  const propose = useEffectEvent((models: ModelBinding[]) => {
    if (!isEnabled || isTouched.current) return;
    setModels(models);
    setAutoPicked(models.length > 0);
  });
  useEffect(() => {
    if (lastKey.current === serviceKey) return;
    lastKey.current = serviceKey;
    propose([]);
  }, [serviceKey]);
  const proposeFound = useEffectEvent(() => {
    if (isDiscoveryUsable(discovery)) propose(recommendModels(discovery.models));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list is proposed from once
  useEffect(() => proposeFound(), [discovery.models]);

  return {
    isAutoPicked,
    setModels(models: ModelBinding[]) {
      isTouched.current = true;
      setAutoPicked(false);
      setModels(models);
    },
  };
}
