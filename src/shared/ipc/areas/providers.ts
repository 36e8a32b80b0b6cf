import type { ProviderCreateInput } from '#shared/host';
import type { ModelInfo, ProviderRow } from '#shared/models';
import type { NetworkProxySettings } from '#shared/network';

/**
 * The providers of models. Those other than the service can be deleted, but neither used nor
 * changed.
 */
export interface ProviderRequests {
  providersList(): { providers: ProviderRow[] };
  providersCreate(provider: ProviderCreateInput): { provider: ProviderRow };
  /** Changes only the members that are given. */
  providersUpdate(change: { id: string } & Partial<ProviderCreateInput>): {
    provider?: ProviderRow;
  };
  providersDelete(id: string): { ok: boolean };
  providersReorder(move: { id: string; targetId: string; placement: 'before' | 'after' }): {
    providers: ProviderRow[];
  };
  /** Only for the main window, as are the secrets below. */
  providersSetSecret(request: { id: string; value: string }): { provider: ProviderRow };
  /** Asks the saved endpoint with the saved key. */
  providersTest(id: string): ProviderTestResult;

  providersListModels(request: ModelListRequest): ModelListResult;
  /** The public catalogue's facts about a model. */
  providersLookupModel(request: {
    modelId: string;
    providerId?: string;
    vendorKey?: string;
    baseUrl?: string;
  }): { info: ModelInfo | null };
  providersModelCatalogStatus(): { status: ModelCatalogStatus };
  /** Reads the public catalogue anew; it is kept until the application ends. */
  providersRefreshModelCatalog(): { refreshed: boolean; status: ModelCatalogStatus };
  platformTokenUsage(providerId: string): PlatformTokenUsage;

  /**
   * Vendor accounts are unknown to this edition: the list is empty, and the other requests are
   * refused.
   */
  providersOauthVendors(): { vendors: never[] };
  providersOauthStart(request: unknown): never;
  providersOauthRespond(request: unknown): never;
  providersOauthCancel(request: unknown): { ok: boolean };
  providersOauthDelete(request: unknown): never;

  secretsSet(request: { secretRef: string; value: string }): { ok: boolean };
  secretsDelete(request: { secretRef: string }): { ok: boolean };
  secretsHas(request: { secretRef: string }): { has: boolean };

  /** Sends one request through a proxy that is not saved yet. */
  networkProxyTest(proxy: NetworkProxySettings): NetworkProxyTestResult;
}

export interface ProviderPushes {
  /** A request went unencrypted to an endpoint that the user typed. Once in a run. */
  insecureEndpointNotice: { host: string };
  /** Never sent: this edition knows no vendor accounts. */
  providersOauth: never;
}

export type NetworkProxyTestResult = { ok: true } | { ok: false; error: string };

export interface ProviderTestResult {
  ok: boolean;
  network: 'ok' | 'failed' | 'skipped';
  /** The endpoint's answer, when there was one. */
  status?: number;
  errorCode?: string;
  message?: string;
}

export interface ModelListRequest {
  /** The saved provider to ask; what else is given here counts before its own. */
  providerId?: string;
  baseUrl?: string;
  apiKey?: string;
  apiStyle?: string;
  headers?: Record<string, string>;
  /** "cache": without asking the endpoint. */
  source?: 'cache' | 'refresh';
}

export interface ModelListResult {
  models: ModelInfo[];
  /** The endpoint, the public catalogue, the models that are configured, or the stored list. */
  source: 'remote' | 'catalog' | 'fallback' | 'cache';
  /** Why the list does not come from the endpoint. */
  error?: string;
}

export interface ModelCatalogStatus {
  /** "bundled": as shipped with the application. */
  source: 'empty' | 'bundled' | 'remote';
  modelCount: number;
  /** When it was last read anew. */
  fetchedAt?: string;
  lastError?: string;
}

export interface PlatformTokenUsage {
  totalGranted: number;
  totalUsed: number;
  totalAvailable: number;
  unlimited: boolean;
  /** Seconds since the epoch. */
  expiresAt?: number;
  unit: 'USD' | 'CNY' | 'quota';
}
