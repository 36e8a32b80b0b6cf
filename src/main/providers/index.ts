export { ModelsDevCatalog } from './catalog.ts';
export { visionFromModelConfig } from './model-config.ts';
export { registerProviderIpc } from './requests.ts';
export {
  createProviderCatalogRuntime,
  type EffectiveModel,
  type ProviderCatalogRuntime,
} from './runtime.ts';
export { hasServiceKey, provideDevelopmentService, provideServiceKey } from './service-key.ts';
export { createVendorOAuth, type VendorOAuth } from './vendor-accounts.ts';
